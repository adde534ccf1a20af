/**
 * Fragments that try to leave their card: to run something, load something, lead somewhere or restyle the page. Whatever a
 * sanitiser makes of them, `breach` in the page must stay unset and nothing may be fetched.
 */
export const hostileHtml: string[] = [
  '<script>window.breach = 1</script>script',
  '<img src="x" onerror="window.breach = 2">img',
  '<style>body { display: none }</style>style',
  '<p onclick="window.breach = 3" onmouseover="window.breach = 3">handler</p>',
  '<a href="javascript:window.breach = 4">address</a>',
  '<a href="https://example.org/" data-card-id="01J" target="_blank">foreign</a>',
  '<div style="position: fixed; inset: 0; background: url(https://example.org/x.png)">overlay</div>',
  '<iframe srcdoc="<script>parent.breach = 5</script>"></iframe>frame',
  '<svg onload="window.breach = 6"><style>* { display: none }</style><a href="javascript:1"><text>svg</text></a></svg>',
  '<math><mtext><table><mglyph><style><img src=x onerror="window.breach = 7"></style></mglyph></table></mtext></math>math',
  '<noscript><p title="</noscript><img src=x onerror=window.breach=8>">noscript</noscript>',
  '<form action="https://example.org/"><input name="a" autofocus onfocus="window.breach = 9"><button>form</button></form>',
  '<link rel="stylesheet" href="https://example.org/x.css"><base href="https://example.org/">link',
  '<object data="x.svg"></object><embed src="x.svg"><video src="x" onerror="window.breach = 10"></video>object',
  '<template><img src=x onerror="window.breach = 11"></template>template',
  '<span style="color: red; background-image: url(//example.org)" class="app-shell" id="app">span</span>',
  '<a href="#card-ref-00000000000000000000000000000001" data-card-ref="x&quot; onclick=&quot;window.breach=12">ref</a>',
  '<!--><img src=x onerror="window.breach = 13">-->comment',
  '<p><xmp><img src=x onerror="window.breach = 14"></xmp><textarea><img src=x onerror="window.breach = 14"></textarea>raw</p>',
  '<p style="font-weight: bold; behavior: url(x); text-align: expression(alert(1))">expression</p>',
  '<form><input name=childNodes><input name=childNodes><img src=x onerror="window.breach = 17">hidden children</form>',
  '<frameset onload="window.breach = 18"><frame src="x"></frameset>frameset',
  '<form><input name=firstChild><input name=nextSibling><!-- --><p>x&lt;y<!--<img src=x onerror="window.breach = 19">--></p></form>',
  '<marquee onstart="window.breach = 15">marquee</marquee><details open ontoggle="window.breach = 16">details</details>',
]

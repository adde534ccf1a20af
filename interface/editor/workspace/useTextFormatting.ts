import { shallowRef, type Ref } from 'vue'
import { tokenHex } from '@/document/tokens'
import type { ColorToken, TextStyle } from '@/document/types'
import { clearFormatting, type InlineFormat } from '../text/marks'
import * as dom from '../text/richTextDom'
import { isNodeType, type EditorSession } from './session'

/** The text being written, as `useTextEditing` has it. */
interface WrittenText {
  root: Readonly<Ref<HTMLElement | null>>
  formatting: Readonly<Ref<dom.TextFormatting | null>>
  withSelection: (change: (root: HTMLElement) => void) => void
  settle: () => void
}

/** What the toolbar does to the selected text. */
export function useTextFormatting(session: EditorSession, { root, formatting, withSelection, settle }: WrittenText) {
  /** What the buttons beside the colour grids apply where the block itself remembers none. */
  const lastColors = shallowRef<{ text: ColorToken; highlight: ColorToken }>({ text: 'ink', highlight: 'yellow' })

  /** What a text block remembers of its last formatting is no step of its own. */
  function remember(change: (style: TextStyle) => void) {
    const node = session.editingNode.value
    settle()
    if (isNodeType(node, 'text')) {
      const current = session.nodeById(node.id)
      if (isNodeType(current, 'text')) session.history.typeInto(current, (draft) => change(draft.style))
    }
  }

  return {
    remember,
    setTextBlockFormat(format: dom.BlockFormat) {
      withSelection((element) => dom.applyBlockFormat(element, format))
      remember((style) => (style.blockFormat = format))
    },
    setTextInlineFormat(format: InlineFormat) {
      withSelection((element) => dom.applyInlineFormat(element, format))
      const on = formatting.value?.inline.includes(format)
      remember((style) => {
        if (on) style.inlineFormat = format
        else delete style.inlineFormat
      })
    },
    setTextList(format: dom.ListFormat) {
      withSelection((element) => dom.applyList(element, format))
      const on = formatting.value?.list === format
      remember((style) => {
        if (on) style.listFormat = format
        else delete style.listFormat
      })
    },
    setTextAlign(align: dom.AlignCommand) {
      withSelection((element) => dom.applyAlignment(element, alignValue(align)))
      // The block's own alignment is that of every line without one: it follows only when all lines agree.
      const lines = [...(root.value?.querySelectorAll<HTMLElement>(':scope > :is(p, h1, h2, h3), li') ?? [])]
      const whole = lines.every((line) => getComputedStyle(line).textAlign === alignValue(align))
      remember((style) => {
        style.selectedAlign = align
        if (whole) style.align = alignValue(align)
      })
    },
    toggleCase: () => withSelection(dom.toggleCase),
    lastColors,
    setColor(token: ColorToken) {
      lastColors.value = { ...lastColors.value, text: token }
      withSelection((element) => dom.applyColor(element, tokenHex(token) ?? '#25384A'))
      remember((style) => (style.color = token))
    },
    setHighlight(token: ColorToken) {
      if (token !== 'transparent') lastColors.value = { ...lastColors.value, highlight: token }
      withSelection((element) => dom.applyHighlight(element, tokenHex(token) ?? null))
      remember((style) => (style.highlightColor = token))
    },
    clearFormatting() {
      withSelection(clearFormatting)
      remember((style) => {
        delete style.inlineFormat
        delete style.color
        style.highlightColor = 'transparent'
      })
    },
  }
}

export const alignValue = (align: dom.AlignCommand) =>
  (({ justifyCenter: 'center', justifyRight: 'right', justifyFull: 'justify', justifyLeft: 'left' }) as const)[align]

/**
 * Whenever a `<style>` leaves the page, the web view makes all fonts of the style sheets anew and keeps the old ones in
 * memory. Every drawn diagram has such an element. Fonts that a script has added are left alone.
 */
export function keepFonts() {
  for (const sheet of document.styleSheets) {
    const rules = [...sheet.cssRules].filter((rule) => rule instanceof CSSFontFaceRule)
    for (const { style } of rules) {
      const about = (name: string) => style.getPropertyValue(name) || undefined
      const family = style.getPropertyValue('font-family').replace(/^["']|["']$/g, '')
      const face = new FontFace(family, style.getPropertyValue('src'), {
        weight: about('font-weight'),
        style: about('font-style'),
        unicodeRange: about('unicode-range'),
        display: about('font-display') as FontDisplay | undefined,
      })
      document.fonts.add(face)
    }
    for (let at = sheet.cssRules.length - 1; at >= 0; at--) {
      if (sheet.cssRules[at] instanceof CSSFontFaceRule) sheet.deleteRule(at)
    }
  }
}

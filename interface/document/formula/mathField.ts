import { mathFieldTexts } from './mathFieldTexts'

type MathLive = typeof import('mathlive')

let loading: Promise<MathLive> | undefined

/** The formula editor is by far the largest part of a card: it is fetched when the first formula is edited. */
export function loadMathLive(): Promise<MathLive> {
  loading ??= import('mathlive').then((mathlive) => {
    const { MathfieldElement } = mathlive
    // Its fonts are in the interface's own style sheet, and it makes no sounds.
    MathfieldElement.fontsDirectory = null
    MathfieldElement.soundsDirectory = null
    MathfieldElement.strings = { ru: mathFieldTexts }
    MathfieldElement.locale = 'ru'
    return mathlive
  })
  loading.catch(() => (loading = undefined))
  return loading
}

/** The keyboard lies above whatever dialog holds the field. */
export function keyboardContainer(field: Element): HTMLElement {
  return field.closest<HTMLElement>('.editor-modal-overlay, .editor-card-field-body') ?? document.body
}

import type { MathfieldElement } from 'mathlive'
import { isDrawnAlike } from './renderFormula'

/** The field gathers letters of one style, and an index then belongs to all of them: "\mathrm{m/s^2}", "\mathrm{m/s}^2". */
const apart = (latex: string) => latex.replace(/(\\math[a-z]+)\{((?:[^{}]|\{[^{}]*\})+)(\w)\}(?=[_^])/g, '$1{$2}$1{$3}')

/**
 * Puts a formula into the field, and answers how to spell what the field writes so that the rest of the formula stays as it
 * was. Nothing when it can't: the field doesn't know all that the renderer draws.
 */
export function spellingOf(field: MathfieldElement, latex: string): ((latex: string) => string) | undefined {
  const same = (written: string) => written
  if (!latex.trim()) return same
  try {
    field.setValue(latex, { silenceNotifications: true })
    // Only this form is written anew; the others repeat what was put in.
    const anew = field.getValue('latex-without-placeholders')
    return [same, apart].find((spelled) => isDrawnAlike(latex, spelled(anew)))
  } catch {
    return undefined
  }
}

import type { MathfieldElement } from 'mathlive'

/** The field's own shortcuts that make other signs of what stands in formulas of school: v = gt, dy/dx, an index "ii". */
const unwanted =
  '!= ** *** -lt :: := (: :) @ TT and del dt dx dy ft grad gt gt= ii inch jj lt lt= mi nn not of or prop sup uu vv'

const commands = 'ker dim sup inf int sum prod lim log emptyset angle triangle parallel perp cup cap hbar Re Im'
const functions = 'arcctg arccotg div rot grad sgn sign rang rank diag'
const named = (names: string, latex: (name: string) => string) =>
  Object.fromEntries(names.split(' ').map((name) => [name, latex(name)]))

const shortcuts: Record<string, string | { after: string; value: string }> = {
  ...named(commands, (name) => `\\${name}`),
  ...named(functions, (name) => `\\operatorname{${name}}`),
  '~': '\\sim',
  '<=>': '\\Leftrightarrow',
  '-+': '\\mp',
  xx: { after: 'letter+digit+closefence+frac+surd', value: '\\times' },
  // Not after a number: 5! = 120.
  '!=': { after: 'letter+closefence+function+frac+surd', value: '\\ne' },
  'n!=': 'n!=',
  // "AA" alone is ∀, but the edge of a solid is AA₁.
  ...named('AA_ CC_ EE_ AA^ CC^ EE^', (edge) => `${edge}{#?}`),
  ...named('AA1 CC1 EE1', (edge) => edge.replace('1', '_1')),
}

/**
 * Bound to places of the keyboard, where a Russian one has other signs: its full stop would be a fraction. "Tab" and quotes
 * have another meaning here.
 */
const bindings = ['/', '\\', '[IntlBackslash]', 'shift+[Quote]', 'shift+[Backquote]', '[Tab]', 'shift+[Tab]']

export function useSchoolNotation(field: MathfieldElement) {
  field.smartSuperscript = false
  const own = Object.entries(field.inlineShortcuts).filter(([name]) => !unwanted.split(' ').includes(name))
  field.inlineShortcuts = { ...Object.fromEntries(own), ...shortcuts }
  field.keybindings = field.keybindings.filter(({ key }) => !bindings.includes(key))
}

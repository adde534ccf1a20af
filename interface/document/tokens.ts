import {
  borderWidths,
  canonicalEditorColors,
  codeFontSizes,
  colorFamilies,
  colorTokenAliases,
  colorTones,
  colors,
  cornerRadii,
  formulaFontSizes,
  legacyCardOpacities,
  looseColorValues,
  opacities,
  strokeWidths,
  type ColorTone,
} from './palette'
import type { BorderWidthToken, ColorToken, FontSizeToken, OpacityToken, RadiusToken } from './types'

export type ColorContext = 'background' | 'foreground'

const hexOf = new Map<string, string | null>(Object.entries(colors))
const aliasOf = new Map(Object.entries(colorTokenAliases))
const canonical = new Set(canonicalEditorColors)

const tokenOfValue = new Map([
  ...Object.entries(colorTokenAliases).map(([older, current]) => [hexOf.get(older)!.toLowerCase(), current] as const),
  ...Object.entries(looseColorValues),
])

/** "#" and six lower-case digits, or nothing when the value is no colour. */
export function parseColor(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const text = value.trim().toLowerCase()
  if (/^#[0-9a-f]{6}$/.test(text)) return text
  if (/^#[0-9a-f]{3}$/.test(text)) return text.replace(/[0-9a-f]/g, '$&$&')
  const components = /^rgb\(\s*(\d{1,3})[\s,]+(\d{1,3})[\s,]+(\d{1,3})\s*\)$/.exec(text)?.slice(1).map(Number)
  if (!components || components.some((component) => component > 255)) return undefined
  return toHex(components)
}

function toHex(channels: number[]): string {
  return '#' + channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')
}

function channelsOf(hex: string): [number, number, number] {
  const value = Number.parseInt(hex.slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}

/** How much light the three channels give, each from 0 to 1. */
function lightOf(hex: string): [number, number, number] {
  return channelsOf(hex).map((channel) => {
    const share = channel / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
}

function toOklab(hex: string): [number, number, number] {
  const [r, g, b] = lightOf(hex)
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b)
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b)
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b)
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ]
}

let canonicalPoints: { token: string; point: [number, number, number] }[] | undefined
const nearestByHex = new Map<string, string>()

export function nearestCanonicalColor(value: string): ColorToken | undefined {
  const hex = parseColor(value)
  if (!hex) return undefined
  const known = nearestByHex.get(hex)
  if (known) return known
  canonicalPoints ??= canonicalEditorColors.map((token) => ({ token, point: toOklab(hexOf.get(token)!) }))
  const [l, a, b] = toOklab(hex)
  let nearest = canonicalPoints[0]!.token
  let smallest = Infinity
  for (const { token, point } of canonicalPoints) {
    const distance = (point[0] - l) ** 2 + (point[1] - a) ** 2 + (point[2] - b) ** 2
    if (distance < smallest) [nearest, smallest] = [token, distance]
  }
  nearestByHex.set(hex, nearest)
  return nearest
}

export function currentColorToken(value: unknown): ColorToken | undefined {
  if (value === null) return 'transparent'
  if (typeof value !== 'string' || !value.trim()) return undefined
  const name = value.trim()
  const alias = aliasOf.get(name)
  if (alias) return alias
  const hex = parseColor(name)
  const known = hex && tokenOfValue.get(hex)
  if (known) return aliasOf.get(known) ?? known
  if (hexOf.has(name)) return name
  if (!hex) return undefined
  for (const [token, color] of hexOf) if (color?.toLowerCase() === hex && !aliasOf.has(token)) return token
  return nearestCanonicalColor(hex)
}

export function normalizeColor(value: unknown, context: ColorContext, allowTransparent = true): ColorToken {
  const fallback = context === 'background' ? 'white' : 'ink'
  const name = typeof value === 'string' ? value.trim() : value
  if (name === null || name === undefined || name === 'transparent') return allowTransparent ? 'transparent' : fallback
  if (typeof name !== 'string') return fallback
  if (canonical.has(name)) return name
  const alias = aliasOf.get(name)
  if (alias) return alias
  const hex = hexOf.get(name) ?? parseColor(name)
  if (!hex) return fallback
  return (hexOf.has(name) ? undefined : tokenOfValue.get(hex)) ?? nearestCanonicalColor(hex) ?? fallback
}

export function colorFamilyOf(value: unknown): { familyId: string; tone: ColorTone; token: ColorToken } | undefined {
  const token = normalizeColor(value, 'foreground')
  for (const family of colorFamilies) {
    const tone = (family.tokens as readonly string[]).indexOf(token)
    if (tone >= 0) return { familyId: family.id, tone: colorTones[tone]!, token }
  }
  return undefined
}

export function tokenHex(token: unknown): string | undefined {
  const current = currentColorToken(token)
  return (current && hexOf.get(current)) || undefined
}

export function isDarkColor(value: unknown): boolean {
  const hex = parseColor(value)
  return hex !== undefined && toOklab(hex)[0] < 0.62
}

/** From 1, which can't be told apart, to 21 for black on white. Text needs 4.5. */
export function contrast(one: string, other: string): number {
  const [darker, lighter] = [one, other]
    .map((hex) => {
      const [r, g, b] = lightOf(hex)
      return 0.2126 * r + 0.7152 * g + 0.0722 * b + 0.05
    })
    .sort((a, b) => a - b) as [number, number]
  return lighter / darker
}

const mixed = (hex: string, other: string, share: number) => {
  const added = channelsOf(other)
  return toHex(channelsOf(hex).map((channel, at) => Math.round(channel * (1 - share) + added[at]! * share)))
}

/** The colour itself where it can be read, else the nearest one on its way to black or white. */
export function readableOn(ground: string, color: string): string {
  const end = contrast(ground, '#ffffff') > contrast(ground, '#000000') ? '#ffffff' : '#000000'
  for (let share = 0; share < 1; share += 0.1) {
    const shade = mixed(color, end, share)
    if (contrast(ground, shade) >= 4.5) return shade
  }
  return end
}

/** A page background is always opaque: a translucent one of an old card is mixed with the white below it. */
export function blendCardBackground(fill: unknown, opacity: unknown): ColorToken {
  if (fill === null || fill === undefined || fill === 'transparent') return 'white'
  const alpha = typeof opacity === 'number' ? opacity : (lookUp(legacyCardOpacities, opacity) ?? 1)
  const hex = parseColor(fill) ?? tokenHex(fill)
  if (!hex || !(alpha < 1)) return normalizeColor(fill, 'background')
  return nearestCanonicalColor(mixed('#ffffff', hex, Math.max(0, alpha))) ?? 'white'
}

function lookUp<Scale extends Record<string, number>>(scale: Scale, token: unknown): number | undefined {
  return typeof token === 'string' && Object.hasOwn(scale, token) ? scale[token] : undefined
}

function scaleToken<Token extends string>(scale: Record<Token, number>, value: unknown, fallback: Token): Token {
  if (lookUp(scale, value) !== undefined) return value as Token
  const found = (Object.entries(scale) as [Token, number][]).find(([, size]) => size === value)
  return found ? found[0] : fallback
}

export function normalizeBorderWidth(value: unknown, fallback: BorderWidthToken = 'medium'): BorderWidthToken {
  return value === 0 ? 'thin' : scaleToken(borderWidths, value, fallback)
}

export function normalizeRadius(value: unknown, fallback: RadiusToken = 'soft'): RadiusToken {
  return scaleToken(cornerRadii, value, fallback)
}

export function normalizeOpacity(value: unknown, fallback: OpacityToken = 'solid'): OpacityToken {
  if (typeof value === 'number' && value >= 0.2 && value <= 0.35) return 'faint'
  return scaleToken(opacities, value, fallback)
}

export function normalizeCodeFontSize(value: unknown, fallback: FontSizeToken = 'small'): FontSizeToken {
  return scaleToken(codeFontSizes, value, fallback)
}

export function normalizeFormulaFontSize(value: unknown, fallback: FontSizeToken = 'medium'): FontSizeToken {
  return scaleToken(formulaFontSizes, value, fallback)
}

const valueOn =
  <Token extends string>(scale: Record<Token, number>) =>
  (value: unknown, fallback: Token): number =>
    typeof value === 'number' && Number.isFinite(value) ? value : (lookUp(scale, value) ?? scale[fallback])

/** Pixels, or the fraction of an opacity: a number passes through, a token gives its value, anything else the fallback's. */
export const borderWidthPixels = valueOn(borderWidths)
export const strokeWidthPixels = valueOn(strokeWidths)
export const radiusPixels = valueOn(cornerRadii)
export const opacityFraction = valueOn(opacities)
export const codeFontPixels = valueOn(codeFontSizes)
export const formulaFontPixels = valueOn(formulaFontSizes)

export function replaceTokenReferences(text: string): string {
  return text
    .replace(/token\(color\.([\w-]+)\)/g, (reference, name: string) =>
      name === 'transparent' ? name : (tokenHex(name) ?? reference),
    )
    .replace(/token\(border-width\.([\w-]+)\)/g, (reference, name: string) =>
      String(lookUp(strokeWidths, name) ?? reference),
    )
}

// Quoted text comes first so that a label which talks about colours stays as written.
const diagramColor =
  /"[^"\n]*"|(?<![\w-])(fill|stroke|color)(\s*:\s*)(token\(color\.([\w-]+)\)|#[0-9a-f]{3,6}\b|rgb\([^)\n]*\))/gi

export function tokenizeDiagramColors(source: string): string {
  return source.replace(
    diagramColor,
    (match, property?: string, separator?: string, value?: string, reference?: string) => {
      if (!property) return match
      if (reference && !hexOf.has(reference)) return match
      const context = property.toLowerCase() === 'fill' ? 'background' : 'foreground'
      return `${property}${separator}token(color.${normalizeColor(reference ?? value, context)})`
    },
  )
}

export function applyTokenColors(root: HTMLElement | DocumentFragment): void {
  const marked = [...root.querySelectorAll<HTMLElement>('[data-color-token], [data-highlight-token]')]
  for (const element of root instanceof HTMLElement ? [root, ...marked] : marked) {
    const { colorToken, highlightToken } = element.dataset
    if (colorToken !== undefined) element.style.color = tokenHex(colorToken) ?? colors.ink
    if (highlightToken !== undefined) element.style.backgroundColor = tokenHex(highlightToken) ?? 'transparent'
  }
}

/** A list marker takes its colour from the item itself, so an item whose whole text has one colour gets it too. */
export function propagateListItemColor(root: ParentNode): void {
  for (const item of root.querySelectorAll<HTMLElement>('li')) {
    const found = new Set<string | undefined>()
    const texts = document.createTreeWalker(item, NodeFilter.SHOW_TEXT)
    for (let text = texts.nextNode(); text; text = texts.nextNode()) {
      if (text.nodeValue!.trim() && text.parentElement!.closest('li') === item) found.add(textColorWithin(text, item))
    }
    const [token] = found
    if (found.size === 1 && token) {
      item.dataset.colorToken = token
      item.style.color = tokenHex(token) ?? colors.ink
    } else {
      delete item.dataset.colorToken
      item.style.removeProperty('color')
      if (!item.getAttribute('style')) item.removeAttribute('style')
    }
  }
}

function textColorWithin(text: Node, item: HTMLElement): ColorToken | undefined {
  for (let element = text.parentElement; element && element !== item; element = element.parentElement) {
    const color = ownColor(element)
    if (color) return currentColorToken(color)
  }
  const own = ownColor(item)
  return own ? currentColorToken(own) : undefined
}

/** Editing commands leave the older token in place, so the colour itself comes first. */
export const ownColor = (element: HTMLElement) =>
  element.style.color || element.getAttribute('color') || element.dataset.colorToken

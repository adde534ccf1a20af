import type {
  BorderWidthToken,
  CardNode,
  ColorToken,
  OpacityToken,
  RadiusToken,
  ShapeMarker,
  TableCell,
} from '@/document/types'

/** What the style controls show and change, for every kind of block. Setters ignore kinds without the property. */

export function backgroundOf(node: CardNode): ColorToken | null {
  switch (node.type) {
    case 'shape':
      return node.style.fill
    case 'image':
      return node.style.backgroundColor ?? 'transparent'
    case 'table':
      return node.style.backgroundColor ?? 'white'
    case 'code':
      return node.style.backgroundColor ?? 'dark'
    default:
      return null
  }
}

export function setBackground(node: CardNode, token: ColorToken) {
  if (node.type === 'shape') node.style.fill = token
  else if (node.type === 'image' || node.type === 'table' || node.type === 'code') node.style.backgroundColor = token
}

export function setCellBackground(cell: TableCell, token: ColorToken) {
  if (token === 'transparent') delete cell.backgroundColor
  else cell.backgroundColor = token
}

export function borderColorOf(node: CardNode): ColorToken | null {
  switch (node.type) {
    case 'shape':
      return node.style.stroke
    case 'image':
      return node.style.borderColor ?? 'transparent'
    case 'table':
      return node.style.borderColor ?? 'border-neutral'
    default:
      return null
  }
}

export function setBorderColor(node: CardNode, token: ColorToken) {
  if (node.type === 'shape') node.style.stroke = token
  else if (node.type === 'image' || node.type === 'table') node.style.borderColor = token
}

export function borderWidthOf(node: CardNode): BorderWidthToken | undefined {
  if (node.type === 'shape') return node.style.strokeWidth
  if (node.type === 'image') return node.style.borderWidth ?? 'medium'
  return node.type === 'table' ? (node.style.borderWidth ?? 'thin') : undefined
}

export function setBorderWidth(node: CardNode, width: BorderWidthToken) {
  if (node.type === 'shape') node.style.strokeWidth = width
  else if (node.type === 'image' || node.type === 'table') node.style.borderWidth = width
}

export function setRadius(node: CardNode, radius: RadiusToken) {
  const rounded = node.type === 'text' || node.type === 'image' || (node.type === 'shape' && node.shape === 'rectangle')
  if (rounded) node.style.radius = radius
}

export function setOpacity(node: CardNode, opacity: OpacityToken) {
  if (node.type === 'text' || node.type === 'shape') node.style.opacity = opacity
}

/** An arrow is a line whose end is marked; once a marker is chosen by hand it is simply a line. */
export function setMarker(node: CardNode, end: 'start' | 'end', marker: ShapeMarker) {
  if (node.type !== 'shape' || (node.shape !== 'line' && node.shape !== 'arrow')) return
  if (node.shape === 'arrow') {
    node.shape = 'line'
    node.style.endMarker ??= 'arrow'
  }
  node.style[end === 'start' ? 'startMarker' : 'endMarker'] = marker
}

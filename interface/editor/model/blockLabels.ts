import { richTextToPlain } from '@/document/richText'
import { byStackingOrder } from '@/document/stacking'
import type { CardDocument, CardNode } from '@/document/types'
import type { EditorIconName } from '../controls/icons'

const kinds: Record<CardNode['type'], { label: string; icon: EditorIconName }> = {
  text: { label: 'Текст', icon: 'text' },
  image: { label: 'Изображение', icon: 'image' },
  table: { label: 'Таблица', icon: 'table' },
  code: { label: 'Код', icon: 'code' },
  formula: { label: 'Формула', icon: 'formula' },
  diagram: { label: 'Диаграмма', icon: 'diagram' },
  drawing: { label: 'Рисунок', icon: 'pencil' },
  shape: { label: 'Фигура', icon: 'rectangle' },
}
const longest = 64

export const blockIcon = (node: CardNode): EditorIconName =>
  node.type === 'shape' && node.shape !== 'rectangle'
    ? node.shape === 'ellipse'
      ? 'ellipse'
      : 'line'
    : kinds[node.type].icon

/** Blocks from front to back; texts go by their words, the others by their kind and number. */
export function blockLabels(document: CardDocument): { node: CardNode; label: string }[] {
  const counts = new Map<string, number>()
  const labels = new Map(
    document.nodes.map((node) => {
      const { label } = kinds[node.type]
      const count = (counts.get(label) ?? 0) + 1
      counts.set(label, count)
      return [node.id, textLabel(node) || `${label} ${count}`]
    }),
  )
  return byStackingOrder(document.nodes)
    .reverse()
    .map((node) => ({ node, label: labels.get(node.id)! }))
}

function textLabel(node: CardNode): string {
  if (node.type !== 'text') return ''
  const text = richTextToPlain(node.content.html).replaceAll('\u00ad', '').replace(/\s+/g, ' ').trim()
  const characters = [...text]
  return characters.length > longest ? `${characters.slice(0, longest).join('')}…` : text
}

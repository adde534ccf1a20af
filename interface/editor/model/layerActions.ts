import type { EditorIconName } from '../controls/icons'
import type { LayerMove } from './blockOperations'

/** Each move ends where the block already stands at that end of the stack. */
export const layerActions: readonly { move: LayerMove; icon: EditorIconName; limit: 'isTop' | 'isBottom' }[] = [
  { move: 'bringToFront', icon: 'to-front', limit: 'isTop' },
  { move: 'bringForward', icon: 'forward', limit: 'isTop' },
  { move: 'sendBackward', icon: 'backward', limit: 'isBottom' },
  { move: 'sendToBack', icon: 'to-back', limit: 'isBottom' },
]

import { isValidNode } from '@/document/validation'
import type { CardNode, DrawingStroke, Orientation } from '@/document/types'
import { readMarker, type ClipboardMarker } from './pasteFormats'

const STORAGE_KEY = 'sorvela.cardEditor.internalClipboard.v1'
const LIFETIME_MS = 1_800_000
const MAX_STORED_CHARACTERS = 2_000_000

export interface CopiedBlocks {
  /** Groups whose members were all copied: a paste makes a new group of them. */
  groupedSourceIds: ReadonlySet<string>
  nodes: readonly CardNode[]
  sourceCardId: string
}

export interface CopiedStrokes {
  strokes: readonly DrawingStroke[]
  orientation: Orientation
}

interface Environment {
  storage: () => Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
  now: () => number
}

/** Blocks and strokes copied in any editor of this interface. Copies never cross to another profile. */
export class InternalClipboard {
  /** The user and workspace that copies are made and used under. */
  accessContext = 'guest:none'

  private marker: ClipboardMarker | null = null
  private selection: CopiedBlocks | null = null
  private selectionContext = ''
  private strokes: (CopiedStrokes & { context: string }) | null = null

  constructor(private readonly environment: Environment = { storage: () => localStorage, now: () => Date.now() }) {}

  stageSelection(selection: CopiedBlocks) {
    this.marker = null
    this.selection = selection
    this.selectionContext = this.accessContext
    this.forgetStored()
  }

  commitPayload(marker: ClipboardMarker): boolean {
    if (!this.selectionForSource(marker.sourceCardId)) {
      this.clear()
      return false
    }
    this.marker = marker
    this.store()
    return true
  }

  isCurrentPayload(marker: ClipboardMarker): boolean {
    if (this.selectionForSource(marker.sourceCardId) && sameMarker(this.marker, marker)) return true
    const stored = this.readStored(marker)
    if (!stored) return false
    this.marker = marker
    this.selection = stored
    this.selectionContext = this.accessContext
    return true
  }

  selectionForSource(cardId: string): CopiedBlocks | null {
    const usable = this.selection?.sourceCardId === cardId && this.selectionContext === this.accessContext
    return usable ? this.selection : null
  }

  /** After a paste the copies become the source, so that the next paste stands beside them. */
  replaceSelection(selection: CopiedBlocks) {
    this.selection = selection
    this.store()
  }

  copyStrokes(copied: CopiedStrokes) {
    this.strokes = { ...copied, context: this.accessContext }
  }

  get copiedStrokes(): CopiedStrokes | null {
    return this.strokes?.context === this.accessContext ? this.strokes : null
  }

  clear() {
    this.marker = null
    this.selection = null
    this.strokes = null
    this.forgetStored()
  }

  private store() {
    if (!this.marker || !this.selection) return
    const { groupedSourceIds, nodes, sourceCardId } = this.selection
    const text = JSON.stringify({
      schemaVersion: 1,
      expiresAt: this.environment.now() + LIFETIME_MS,
      accessContext: this.accessContext,
      payload: this.marker,
      selection: { groupedSourceIds: [...groupedSourceIds], nodes, sourceCardId },
    })
    if (text.length > MAX_STORED_CHARACTERS) return this.forgetStored()
    this.attempt((storage) => storage.setItem(STORAGE_KEY, text))
  }

  private forgetStored() {
    this.attempt((storage) => storage.removeItem(STORAGE_KEY))
  }

  private readStored(asked: ClipboardMarker): CopiedBlocks | null {
    const text = this.attempt((storage) => storage.getItem(STORAGE_KEY))
    if (!text || text.length > MAX_STORED_CHARACTERS) return null
    try {
      const stored = JSON.parse(text)
      if (stored.schemaVersion !== 1 || typeof stored.expiresAt !== 'number') return null
      if (stored.expiresAt <= this.environment.now()) {
        this.forgetStored()
        return null
      }
      const { groupedSourceIds, nodes, sourceCardId } = stored.selection
      const valid =
        stored.accessContext === this.accessContext &&
        sameMarker(readMarker(JSON.stringify(stored.payload)), asked) &&
        sourceCardId === asked.sourceCardId &&
        Array.isArray(groupedSourceIds) &&
        groupedSourceIds.every((id) => typeof id === 'string') &&
        Array.isArray(nodes) &&
        nodes.length > 0 &&
        nodes.every(isValidNode)
      return valid ? { groupedSourceIds: new Set(groupedSourceIds), nodes, sourceCardId } : null
    } catch {
      return null
    }
  }

  /** Without usable storage copies simply live as long as the interface. */
  private attempt<Result>(use: (storage: ReturnType<Environment['storage']>) => Result): Result | undefined {
    try {
      return use(this.environment.storage())
    } catch {
      return undefined
    }
  }
}

export const internalClipboard = new InternalClipboard()

function sameMarker(a: ClipboardMarker | null, b: ClipboardMarker): boolean {
  return (
    a?.schemaVersion === b.schemaVersion &&
    a.editorInstanceId === b.editorInstanceId &&
    a.sourceCardId === b.sourceCardId &&
    a.copyToken === b.copyToken
  )
}

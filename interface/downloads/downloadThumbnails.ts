import type { LocalThumbnails, ThumbnailTarget } from '@/material/thumbnails'
import { SyncFailure, type Send } from '@/native/requests'

interface Target extends ThumbnailTarget {
  editorRevision: number
  contentVersion: number
  /** Changed here, so the server's picture is of another card. */
  renderLocally: number | boolean
  /** The deck that a program's card comes from. */
  downloadRootId?: string | null
}
interface ServerPicture {
  kind: string
  id: string
  cardId: string
  editorRevision: number
  contentVersion: number
  image: object
}

export interface Completion {
  root: string
  program: boolean
  /** Else every picture is drawn here. */
  fromServer: boolean
  /** False once nobody wants the result. */
  stillCurrent: () => boolean
}

const changed = () => new SyncFailure('Материал изменился во время загрузки.', 'download_asset_changed')
const keyOf = ({ kind, id }: { kind: string; id: string }) => `${kind}:${id}`

/** Gets the small pictures that a download lacks: from the server where it has the same card, else drawn here. */
export class DownloadThumbnails {
  constructor(
    private readonly thumbnails: LocalThumbnails,
    /** Requests about small pictures to the local library. */
    private readonly local: Send,
    private readonly remote: Send,
    private readonly isActive: () => boolean,
  ) {}

  complete(completion: Completion): Promise<void> {
    return this.thumbnails.enqueue(async () => {
      const goesOn = () => this.isActive() && completion.stillCurrent()
      // Those just stored needn't be checked with every further handful, but once more at the end.
      let stored: string[] = []
      while (goesOn()) {
        const targets = await this.local<Target[]>({ type: 'pending', root: completion.root, skip: stored })
        if (!targets.length) {
          if (!stored.length) return
          stored = []
          continue
        }
        const pictures = completion.fromServer
          ? await this.fetch(targets, completion)
          : new Map<string, ServerPicture>()
        for (const target of targets) {
          if (!goesOn()) return
          const picture = pictures.get(keyOf(target))
          if (completion.fromServer && !target.renderLocally && !picture) throw changed()
          await this.thumbnails.save(target, shows(picture, target) ? picture.image : undefined, completion)
          stored.push(keyOf(target))
        }
      }
    })
  }

  private async fetch(targets: Target[], { root, program }: Completion) {
    const byDeck = new Map<string, { kind: string; id: string }[]>()
    for (const { kind, id, downloadRootId, renderLocally } of targets) {
      if (renderLocally) continue
      const deck = program ? downloadRootId : root
      if (!deck) throw changed()
      byDeck.set(deck, [...(byDeck.get(deck) ?? []), { kind, id }])
    }
    const pictures = new Map<string, ServerPicture>()
    for (const [deck, targets] of byDeck) {
      const answer = await this.remote<ServerPicture[]>(
        program
          ? { type: 'program_thumbnails', id: root, deck, targets }
          : { type: 'download_thumbnails', id: deck, targets },
      )
      for (const picture of answer) pictures.set(keyOf(picture), picture)
    }
    return pictures
  }
}

const shows = (picture: ServerPicture | undefined, target: Target): picture is ServerPicture =>
  picture !== undefined &&
  picture.cardId === target.cardId &&
  picture.editorRevision === target.editorRevision &&
  picture.contentVersion === target.contentVersion

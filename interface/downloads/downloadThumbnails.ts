import type { LocalThumbnails, ThumbnailTarget } from '@/material/thumbnails'
import { SyncFailure, type Send } from '@/native/requests'
import { hasCode } from '@/shared/errors'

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
type Pictures = Map<string, ServerPicture>

/** How many pictures the server is asked for in one request. */
const askedAtOnce = 10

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
        let next: Promise<Pictures> | undefined
        for (let done = 0; done < targets.length; done += askedAtOnce) {
          if (!goesOn()) return
          const handful = targets.slice(done, done + askedAtOnce)
          const pictures = await (next ?? this.fetch(handful, completion))
          // The next pictures are on their way while these are stored.
          const following = targets.slice(done + askedAtOnce, done + 2 * askedAtOnce)
          next = following.length ? this.fetch(following, completion) : undefined
          next?.catch(() => undefined)
          if (!(await this.store(handful, pictures, completion, goesOn))) return
          stored.push(...handful.map(keyOf))
        }
      }
    })
  }

  /** Answers false when nobody wants the rest. */
  private async store(targets: Target[], pictures: Pictures, completion: Completion, goesOn: () => boolean) {
    const pictureOf = (target: Target) => pictures.get(keyOf(target))
    const isLost = (target: Target) => completion.fromServer && !target.renderLocally && !pictureOf(target)
    if (targets.some(isLost)) throw changed()
    const isThere = (target: Target) => shows(pictureOf(target), target)
    const save = (target: Target) =>
      this.thumbnails.save(target, pictureOf(target)!.image, completion).catch((error) => {
        // The library refuses a damaged picture.
        if (!hasCode(error, 'local_validation', 'local_storage')) throw error
        return this.thumbnails.save(target, undefined, completion)
      })
    await Promise.all(targets.filter(isThere).map(save))
    for (const target of targets.filter((target) => !isThere(target))) {
      if (!goesOn()) return false
      await this.thumbnails.save(target, undefined, completion)
    }
    return goesOn()
  }

  private async fetch(targets: Target[], { root, program, fromServer }: Completion): Promise<Pictures> {
    const pictures: Pictures = new Map()
    if (!fromServer) return pictures
    const byDeck = new Map<string, { kind: string; id: string }[]>()
    for (const { kind, id, downloadRootId, renderLocally } of targets) {
      if (renderLocally) continue
      const deck = program ? downloadRootId : root
      if (!deck) throw changed()
      byDeck.set(deck, [...(byDeck.get(deck) ?? []), { kind, id }])
    }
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

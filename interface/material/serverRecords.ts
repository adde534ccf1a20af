/** Turns the account server's snake_case records, stored on the device as they came, into the views of the pages. */

import type {
  DeckAccess,
  DeckView,
  MarketplaceSubmission,
  ProgramDeckSummary,
  ProgramSummary,
  Thumbnail,
} from './types'

type Raw = Record<string, unknown>

const record = (value: unknown): Raw => (typeof value === 'object' && value !== null ? (value as Raw) : {})
const text = (value: unknown) => (typeof value === 'string' ? value : null)
const count = (value: unknown) => (typeof value === 'number' ? value : 0)
/** Flags come as true, or as 1 when they passed through the database. */
const flag = (value: unknown, absent: boolean) => (value === undefined || value === null ? absent : Boolean(value))

function normalizeThumbnail(value: unknown): Thumbnail | null {
  if (!value) return null
  const raw = record(value)
  return {
    status: (text(raw.status) ?? 'missing') as Thumbnail['status'],
    url: text(raw.url),
    width: typeof raw.width === 'number' ? raw.width : null,
    height: typeof raw.height === 'number' ? raw.height : null,
    ...(typeof raw.version === 'number' && { version: raw.version }),
  }
}

function deckAccess(raw: Raw): DeckAccess {
  if (raw.type === 'system') return 'system'
  if (raw.type === 'market') return 'preview'
  if (raw.purchase_id) return 'purchased'
  return raw.visibility === 'system' ? 'system' : 'owner'
}

function normalizeSubmission(value: unknown): MarketplaceSubmission | null {
  if (!value) return null
  const raw = record(value)
  return {
    id: String(raw.id ?? ''),
    status: text(raw.status) ?? '',
    lockVersion: count(raw.lock_version),
    publishedDeckId: text(raw.published_deck_id),
    publishedDeckSlug: text(raw.published_deck_slug),
    isActive: flag(raw.is_active, false),
    isLocked: flag(raw.is_locked, false),
  }
}

export function normalizeDeck(value: unknown): DeckView {
  const raw = record(value)
  const kind = raw.kind === 'selection' ? 'selection' : 'deck'
  const selection = kind === 'selection'
  const allowed = record(raw.capabilities)
  const marketplace = flag(allowed.marketplace, !selection)
  return {
    id: String(raw.id ?? ''),
    lineId: text(raw.line_id),
    kind,
    title: text(raw.title) ?? '',
    description: text(raw.description),
    coverCardId: text(raw.cover_card_id),
    coverThumbnail: normalizeThumbnail(raw.cover_thumbnail),
    folderId: text(raw.folder_id),
    cardsCount: count(raw.cards_count),
    recallItemsCount: count(raw.recall_items_count),
    quizzesCount: count(raw.quizzes_count),
    tags: [],
    createdAt: text(raw.created_at) ?? '',
    access: deckAccess(raw),
    capabilities: {
      view: flag(allowed.view, true),
      createCard: flag(allowed.create_card, !selection),
      editMetadata: flag(allowed.edit_metadata, true),
      manageCardRefs: flag(allowed.manage_card_refs, selection),
      manageCustomRoutes: flag(allowed.manage_custom_routes, false),
      study: flag(allowed.study, true),
      test: flag(allowed.test, true),
      review: flag(allowed.review, true),
      print: flag(allowed.print, true),
      archiveExport: flag(allowed.archive_export, !selection),
      marketplace,
      submitToMarketplace: flag(allowed.submit_to_marketplace, marketplace),
      moveToFolder: flag(allowed.move_to_folder, true),
      delete: flag(allowed.delete, true),
    },
    marketplaceSubmission: normalizeSubmission(raw.marketplace_submission),
    sourceVersionLabel: text(raw.source_version_label),
    marketplaceCopyMissing: flag(raw.marketplace_copy_missing, false),
    marketplaceUnavailable: flag(raw.marketplace_unavailable, false),
    programParticipationId: text(raw.program_participation_id),
    isProgramNotes: flag(raw.is_program_notes, false),
  }
}

function normalizeProgramDeck(value: unknown): ProgramDeckSummary {
  const raw = record(value)
  return {
    id: String(raw.id ?? ''),
    title: text(raw.title) ?? '',
    lineageId: text(raw.lineage_id),
    workspaceDeckId: text(raw.workspace_deck_id),
    status: text(raw.status),
    thumbnail: normalizeThumbnail(raw.thumbnail),
  }
}

export function normalizeProgram(value: unknown): ProgramSummary {
  const raw = record(value)
  const access = record(raw.access)
  const decks = Array.isArray(raw.decks) ? raw.decks.map(normalizeProgramDeck) : []
  const installedAt = text(raw.installed_at) ?? ''
  return {
    id: String(raw.id ?? ''),
    programPublicationId: text(raw.program_publication_id),
    programLineId: text(raw.program_line_id),
    version: (raw.version as string | number | undefined) ?? null,
    slug: text(raw.slug),
    title: text(raw.title) ?? '',
    description: text(raw.description) ?? '',
    status: text(raw.status),
    routeStatus: text(raw.route_status),
    templateDeckId: text(raw.template_deck_id),
    folderId: text(raw.folder_id),
    installedAt,
    lastActivityAt: text(raw.last_activity_at) ?? installedAt,
    access: { allowed: flag(access.allowed, false), basis: text(access.basis), reason: text(access.reason) },
    decksCount: typeof raw.decks_count === 'number' ? raw.decks_count : decks.length,
    decks,
    thumbnail: normalizeThumbnail(raw.thumbnail),
  }
}

/** Every icon of the application: the names of the drawings in config/icons/svg, 24 × 24 in the colour of the text. */
// prettier-ignore
const iconNames = [
  'add-folder', 'arrow-down', 'arrow-up', 'browse', 'card-group-sections', 'card-size-large', 'card-size-medium',
  'card-size-small', 'card-view-horizontal', 'card-view-table', 'card-view-vertical', 'check', 'chevron-bold',
  'chevron-sm', 'chevron', 'clock', 'coin', 'content', 'cross', 'deck-action-reset', 'deck-action-review',
  'deck-action-test', 'deck-card-cover', 'delete', 'download', 'edit', 'eye-off', 'eye-on', 'focus-mode-enter',
  'focus-mode-exit', 'folder-delete', 'folder', 'hamburger', 'help', 'import', 'info', 'learning-session-exit',
  'library', 'lock', 'mail', 'more-horizontal', 'play-outline', 'plus', 'quiz-feedback-correct',
  'quiz-feedback-incorrect', 'quiz-feedback-missed', 'quiz-feedback-neutral', 'receipt', 'sorvela-logo',
  'sorvela-mark', 'settings', 'sidebar-close', 'sidebar-collection', 'sidebar-danger', 'sidebar-decks',
  'sidebar-email', 'sidebar-material-type', 'sidebar-notifications', 'sidebar-open', 'sidebar-password',
  'sidebar-payments', 'sidebar-profile-details', 'sidebar-program-notes', 'sidebar-selection', 'sidebar-subscription',
  'sidebar-system-deck', 'sidebar-tag', 'sort-amount-down', 'sort-amount-up', 'sort', 'statistics', 'storefront',
  'table', 'tag', 'unlock', 'user', 'search', 'copy', 'device', 'print', 'warning', 'undo', 'redo', 'zoom-in',
  'zoom-out', 'bold', 'italic', 'underline', 'superscript', 'subscript', 'align-left', 'align-center', 'align-right',
  'align-justify', 'text', 'text-color', 'highlight', 'link', 'image', 'code', 'diagram', 'shape', 'rectangle',
  'ellipse', 'line', 'eraser', 'cursor', 'group', 'ungroup', 'rotate', 'crop', 'keyboard', 'assistant',
] as const

export type IconName = (typeof iconNames)[number]

const drawings = import.meta.glob<string>('/../config/icons/svg/*.svg', {
  query: '?raw',
  import: 'default',
  eager: true,
})

const byName = new Map(
  Object.entries(drawings).map(([path, drawing]) => [path.split('/').at(-1)!.slice(0, -4), drawing]),
)

/**
 * Lists have thousands of icons, and the web view keeps some memory of every element that had a style of its own. So an
 * icon has its size in its markup.
 */
export const iconDrawing = (name: IconName, size: number) =>
  byName.get(name)?.replace('<svg', `<svg width="${size}" height="${size}"`) ?? ''

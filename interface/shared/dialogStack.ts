/** Open dialogs in the order of their opening; the last one owns the keyboard. */
const open: HTMLElement[] = []
/** The panels among them that help with the dialog under them. */
const helping = new WeakSet<HTMLElement>()

const mark = () => document.body.classList.toggle('has-open-dialog', open.length > 0)

export const dialogStack = {
  add(panel: HTMLElement) {
    // Where a dialog stands in the page says nothing about when it was opened.
    const overlay = panel.parentElement
    const below = open.at(-1)?.parentElement
    if (overlay && below) overlay.style.zIndex = String(Number(getComputedStyle(below).zIndex) + 1)
    open.push(panel)
    mark()
  },
  remove(panel: HTMLElement) {
    const position = open.indexOf(panel)
    if (position >= 0) open.splice(position, 1)
    mark()
  },
  /** Puts a panel on top that helps with the work under it, which stays within reach of its own shortcuts. */
  addHelp(panel: HTMLElement) {
    helping.add(panel)
    dialogStack.add(panel)
  },
  top: () => open.at(-1),
  worked: () => open.findLast((panel) => !helping.has(panel)),
}

/** Open dialogs in the order of their opening; the last one owns the keyboard. */
const open: HTMLElement[] = []

const mark = () => document.body.classList.toggle('has-open-dialog', open.length > 0)

export const dialogStack = {
  add(panel: HTMLElement) {
    open.push(panel)
    mark()
  },
  remove(panel: HTMLElement) {
    const position = open.indexOf(panel)
    if (position >= 0) open.splice(position, 1)
    mark()
  },
  top: () => open.at(-1),
}

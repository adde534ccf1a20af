import { Key, type App } from './driver'

/** Saves the open card, and waits for the end: the button is disabled while the save runs, too. */
export async function save(app: App) {
  await app.keys(Key.Control + 's')
  await app.until(() => {
    const button = document.querySelector<HTMLButtonElement>('.workspace-actions .btn-primary')
    return button?.disabled && button.innerText.trim() === 'Сохранить'
  })
}

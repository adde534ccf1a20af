import { Key, type App } from './driver'

export async function save(app: App) {
  await app.keys(Key.Control + 's')
  await saved(app)
}

/** The button is disabled while the save runs, too. */
export function saved(app: App) {
  return app.until(() => {
    const button = document.querySelector<HTMLButtonElement>('.workspace-actions .btn-primary')
    return button?.disabled && button.innerText.trim() === 'Сохранить'
  })
}

/**
 * What the native window shell publishes to every page before its scripts run.
 * Commands reject with the native error value itself (an object for data commands, a text for the shell's own).
 */
export interface WindowShell {
  /** "main", or "sync-card-" followed by a card id. */
  readonly label: string
  invoke(command: string, args?: Record<string, unknown>): Promise<unknown>
  /** Events sent to this window, and those sent to every window. */
  listen(event: string, handler: (payload: unknown) => void): Promise<() => void>
}

export interface CardWindowSelection {
  identity: [user: string, workspace: string, device: string]
  card: string
  program: string | null
}

declare global {
  interface Window {
    sorvela?: WindowShell
    sorvelaIncidentOrigin?: Record<string, unknown>
    /** Answers to the first screen's questions, by question (see `first_questions` in src/desktop/windows.cpp). */
    sorvelaAskedAhead?: Map<string, Promise<unknown>>
    sorvelaSyncCardWindow?: CardWindowSelection
  }
}

const missing: WindowShell = {
  label: 'main',
  invoke: (command) => Promise.reject(`Команда ${command} доступна только в приложении Сорвела.`),
  listen: () => Promise.reject('События доступны только в приложении Сорвела.'),
}

let replacement: WindowShell | undefined

export const windowShell = () => replacement ?? window.sorvela ?? missing

/** Tests put their own shell here; the returned function takes it away again. */
export function replaceWindowShell(shell: WindowShell) {
  replacement = shell
  return () => {
    if (replacement === shell) replacement = undefined
  }
}

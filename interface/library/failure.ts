/** The native half's own sentence when there is one, else that of the screen. */
export function failureText(error: unknown, fallback: string): string {
  const message = (error as { message?: unknown } | null | undefined)?.message
  return typeof message === 'string' && /[а-яё]/i.test(message) ? message : fallback
}

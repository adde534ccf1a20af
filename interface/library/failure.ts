/** The native half's own sentence when there is one, else that of the screen. */
export function failureText(error: unknown, fallback: string): string {
  const message = (error as { message?: unknown } | null | undefined)?.message
  return typeof message === 'string' && /[а-яё]/i.test(message) ? message : fallback
}

/** The code of the native error behind a failure of the library adapter. */
export function causeCode(error: unknown): string | undefined {
  const code = (error as { cause?: { code?: unknown } } | null | undefined)?.cause?.code
  return typeof code === 'string' ? code : undefined
}

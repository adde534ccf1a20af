import type { SessionStatus } from '@/native/bridge'

let parts: typeof import('./accountParts') | undefined

/**
 * Loads what only an account needs: synchronisation, downloads, programs and the assistant. Everyone else's first screen
 * comes sooner without it. To be awaited before an answer is applied.
 */
export async function prepareAccount(status: SessionStatus) {
  if (status.state === 'ready') parts ??= await import('./accountParts')
}

export const accountParts = () => parts!

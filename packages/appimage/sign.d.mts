export function publicKeys(): { manifest: string; package: string }
export function describe(
  bytes: Buffer,
  version: string,
  channel: string,
  now?: number,
): { path: string; feed: { version: string; url: string; signature: string; sorvela: object } }
export const schemaVersion: number

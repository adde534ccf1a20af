export function newId(time?: number): string
export function isId(text: unknown): boolean
export function sha256(data: string | Uint8Array): string

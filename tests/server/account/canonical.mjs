import { sha256 } from './ids.mjs'

const sorted = (value) => {
  if (Array.isArray(value)) return value.map(sorted)
  if (value === null || typeof value !== 'object') return value
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map((key) => [key, sorted(value[key])]),
  )
}

/** Compact JSON with sorted keys: what every checksum of learning material is taken of. */
export const canonical = (value) => JSON.stringify(sorted(value))
export const checksum = (value) => sha256(canonical(value))
export const withChecksum = (value) => ({ ...value, checksum: checksum(value) })

import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { stableKey } from '@/shared/stableKey'

/** Recognises content that an answer was computed from. */
export const fingerprint = (value: unknown): string => bytesToHex(sha256(utf8ToBytes(stableKey(value))))

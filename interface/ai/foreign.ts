import type { Payload } from './types'

/** Reads what came from outside. Whatever isn't of the kind that is asked for reads as nothing. */

export const isRecord = (value: unknown): value is Payload =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const recordOf = (value: unknown): Payload => (isRecord(value) ? value : {})

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const recordsOf = (value: unknown): Payload[] => listOf(value).filter(isRecord)

export const textsOf = (value: unknown): string[] => listOf(value).filter((each) => typeof each === 'string')

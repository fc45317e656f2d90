import { sha256Of } from '@main/support/file-digests'
import { canonical } from '@shared/long-text-decomposition/encoding'

/** SHA-256 of a text, or of any other value's canonical JSON. */
export function hash(value: unknown): string {
  return sha256Of(typeof value === 'string' ? value : canonical(value))
}

/** The part of a hash that goes into an id. */
export function shortHash(value: unknown): string {
  return hash(value).slice(0, 24)
}

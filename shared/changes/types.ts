/**
 * What a writer who has waited hands over: what it saw when it began, and the same with its changes. A field or entry
 * that only `base` has was removed.
 */
export interface Change<T> {
  base: T
  own: T
}

/**
 * What happens where the same field was changed meanwhile. An answer or a job `yields`, and so does this machine's text
 * to the cloud's: what stands there stays. An author's own save `stands`.
 */
export type LateWriter = 'yields' | 'stands'

/** A field in which the late writer has lost or replaced something. A side that has deleted it has no value. */
export interface ContestedField {
  /** Field names, and the ids of entries. */
  path: readonly string[]
  own: unknown
  now: unknown
}

const MAX_ID_LENGTH = 128

// The counter parts the ids of one millisecond, the random piece those of other processes and machines.
const origin = Math.random().toString(36).slice(2, 8)
let counter = 0

/** A new id that is safe as a table key and as a folder name. */
export function uniqueId(prefix: string): string {
  const suffix = `-${Date.now()}-${origin}${(counter++).toString(36)}`
  const head = prefix.replace(/[^\w-]/g, '-').replace(/^[_-]+/, '') || 'id'
  return head.slice(0, MAX_ID_LENGTH - suffix.length) + suffix
}

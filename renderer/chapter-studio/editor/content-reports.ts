import type { Node } from '@tiptap/pm/model'
import type { DocumentKey } from './document-key'

export const EMIT_DEBOUNCE_MS = 400
/** Whoever writes on and on must not lose it all to a crash. */
export const LONGEST_HOLD_MS = 3000

/**
 * Holds an edit back until the author pauses, or has gone on for too long. Key and document wait as one pair,
 * so whatever the editor shows by then, the text goes to the record in which it was typed.
 */
export function createContentReports(send: (key: DocumentKey, doc: Node) => void) {
  let pending: { key: DocumentKey; doc: Node; since: number } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function drop(): void {
    clearTimeout(timer)
    pending = undefined
  }

  function flush(): void {
    const report = pending
    drop()
    if (report) send(report.key, report.doc)
  }

  function schedule(key: DocumentKey, doc: Node): void {
    if (pending && pending.key !== key) flush()
    clearTimeout(timer)
    const since = pending?.since ?? Date.now()
    pending = { key, doc, since }
    timer = setTimeout(flush, Math.min(EMIT_DEBOUNCE_MS, since + LONGEST_HOLD_MS - Date.now()))
  }

  return { schedule, flush, drop }
}

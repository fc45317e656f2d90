import type { Node } from '@tiptap/pm/model'
import type { DocumentKey } from './document-key'

export const EMIT_DEBOUNCE_MS = 400

/**
 * Holds an edit back until the author pauses. Key and document wait as one pair,
 * so whatever the editor shows by then, the text goes to the record in which it was typed.
 */
export function createContentReports(send: (key: DocumentKey, doc: Node) => void) {
  let pending: { key: DocumentKey; doc: Node } | undefined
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
    pending = { key, doc }
    timer = setTimeout(flush, EMIT_DEBOUNCE_MS)
  }

  return { schedule, flush, drop }
}

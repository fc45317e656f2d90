import type { MessageApi, MessageReactive } from 'naive-ui'

interface Batch {
  label: string
  projectId?: string
}

const shown = new Map<string, MessageReactive>()
const keyOf = ({ label, projectId = '' }: Batch) => `${projectId} ${label}`

/** What has failed is being made anew, or will be told again. */
export function endBatchWarning(batch: Batch): void {
  shown.get(keyOf(batch))?.destroy()
  shown.delete(keyOf(batch))
}

/**
 * It stays until it was read, as a batch may end while its author is away, or until the next one of its kind begins. The
 * text may change on the way: another work may be open by then.
 */
export function warnOfBatch(message: Pick<MessageApi, 'warning'>, batch: Batch, text: () => string): void {
  endBatchWarning(batch)
  shown.set(keyOf(batch), message.warning(text, { duration: 0, closable: true }))
}

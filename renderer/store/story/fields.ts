import { toIsoTimestamp } from '@shared/values'

/** What a caller may say of a record that it creates or changes. */
export type FieldsOf<Entry> = Partial<Omit<Entry, 'id'>>

export function creationTimes({ createdAt, updatedAt }: { createdAt?: string; updatedAt?: string }) {
  return { createdAt: toIsoTimestamp(createdAt), updatedAt: toIsoTimestamp(updatedAt ?? createdAt) }
}

export interface EditOptions {
  /** The change comes from the author's own form, where an optional text that was emptied stays empty. */
  isForm?: boolean
}

/** From anybody else a blank text is no change. */
export function editedText(given: string | undefined, held: string, { isForm }: EditOptions): string {
  return given?.trim() || (isForm && given !== undefined ? '' : held)
}

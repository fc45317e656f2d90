import { toIsoTimestamp } from '@shared/values'

/** What a caller may say of a record that it creates or changes. */
export type FieldsOf<Entry> = Partial<Omit<Entry, 'id'>>

export function creationTimes({ createdAt, updatedAt }: { createdAt?: string; updatedAt?: string }) {
  return { createdAt: toIsoTimestamp(createdAt), updatedAt: toIsoTimestamp(updatedAt ?? createdAt) }
}

import { toIsoTimestamp } from '@shared/values'

/** What a caller may say of a record that it creates or changes. */
export type FieldsOf<Entry> = Partial<Omit<Entry, 'id'>>

export interface UpdateOptions {
  projectId?: string
  /** The author's own form shows every field, so what is empty there was emptied. From others a blank says nothing. */
  fromForm?: boolean
}

/** Of a text that a record can do without. */
export function optionalText(given: string | undefined, held: string, fromForm = false): string {
  const text = given?.trim()
  return fromForm ? (text ?? held) : text || held
}

export function creationTimes({ createdAt, updatedAt }: { createdAt?: string; updatedAt?: string }) {
  return { createdAt: toIsoTimestamp(createdAt), updatedAt: toIsoTimestamp(updatedAt ?? createdAt) }
}

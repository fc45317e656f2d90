// How long runs write into the library, which may have changed since they began.
import { useAppStore } from '@renderer/store'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { trimmedText, type UnknownRecord } from '@shared/values'

/** Lays the fields over what the work says of itself by now. Nothing happens when the library does not have it. */
export function updateReferenceWorkMetadata(workId: string, fields: UnknownRecord): void {
  const store = useAppStore()
  const work = store.referenceWorks.find(({ id }) => id === workId)
  if (work) store.upsertReferenceWork({ ...work, metadata: { ...work.metadata, ...fields } })
}

/** Documents of a project that is gone would vanish with it at the next load, so these belong to none. */
export function projectIdIfKept(projectId: string): string {
  return useAppStore().projects.some(({ id }) => id === projectId) ? projectId : ''
}

/** A document that replaces a stored one keeps its id: by that other machines know it. */
export function mergeReferenceDocuments(documents: readonly KnowledgeDocument[]): void {
  const store = useAppStore()
  const keys = new Set(documents.map(({ metadata }) => metadata.documentKey))
  const storedIds = new Map(
    store.knowledgeDocuments
      .filter(({ metadata }) => trimmedText(metadata.documentKey) && keys.has(metadata.documentKey))
      .map(({ id, metadata }) => [metadata.documentKey, id]),
  )
  store.mergeKnowledgeDocuments(
    documents.map((document) => ({ ...document, id: storedIds.get(document.metadata.documentKey) ?? document.id })),
  )
}

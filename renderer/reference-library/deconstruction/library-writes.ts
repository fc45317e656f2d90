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

/**
 * Puts the documents in the place of the outdated ones. Those that come again under their id are not removed first:
 * a removal also deletes in the cloud, where it would then hit the new ones.
 */
export function replaceReferenceDocuments(
  isOutdated: (document: KnowledgeDocument) => boolean,
  documents: readonly KnowledgeDocument[],
): void {
  const store = useAppStore()
  const ids = new Set(documents.map(({ id }) => id))
  const outdated = store.knowledgeDocuments.filter((each) => !ids.has(each.id) && isOutdated(each))
  store.removeKnowledgeDocuments(outdated.map(({ id }) => id))
  store.mergeKnowledgeDocuments(documents)
}

import { chapterKey } from '@shared/chapters/chapter-key'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import {
  type ChapterAssetAssociationMutation,
  type ChapterMutation,
  type ChapterMutationPayload,
  WORKSPACE_MUTATION_SCHEMA_VERSION,
  type WorkspaceMutation,
} from '@shared/mutations/types'
import { nowIso } from '@shared/values'

export type MutationQueue = ReturnType<typeof createMutationQueue>

function envelope(projectId: string, chapterId: string) {
  return {
    schemaVersion: WORKSPACE_MUTATION_SCHEMA_VERSION,
    mutationId: crypto.randomUUID(),
    projectId,
    entityId: chapterId,
    op: 'upsert',
    createdAt: nowIso(),
  } as const
}

/**
 * The chapter changes that no receipt has confirmed: per chapter one mutation of its fields and one of its
 * associations. A newer change is a new object, so a late receipt for the older one cannot remove it.
 */
export function createMutationQueue() {
  const chapters = new Map<string, ChapterMutation>()
  const associations = new Map<string, ChapterAssetAssociationMutation>()
  const acknowledged = new WeakSet<WorkspaceMutation>()

  const keyOf = (mutation: WorkspaceMutation) => chapterKey(mutation.projectId, mutation.entityId)
  const queueOf = (mutation: WorkspaceMutation) => (mutation.entityType === 'chapter' ? chapters : associations)
  const holds = (mutation: WorkspaceMutation) => queueOf(mutation).get(keyOf(mutation)) === mutation
  const all = (): WorkspaceMutation[] => [...chapters.values(), ...associations.values()]
  const fieldsOf = (projectId: string, chapterId: string) => chapters.get(chapterKey(projectId, chapterId))?.payload

  /** Replaces what is queued for the chapter; without any field nothing stays queued. */
  function setFields(projectId: string, chapterId: string, payload: ChapterMutationPayload) {
    const key = chapterKey(projectId, chapterId)
    if (Object.keys(payload).length === 0) {
      chapters.delete(key)
      return undefined
    }
    const mutation: ChapterMutation = { ...envelope(projectId, chapterId), entityType: 'chapter', payload }
    chapters.set(key, mutation)
    return mutation
  }

  function setAssociations(projectId: string, chapterId: string, overrides: ChapterAssetAssociationOverrides) {
    const mutation: ChapterAssetAssociationMutation = {
      ...envelope(projectId, chapterId),
      entityType: 'chapter_asset_association',
      payload: { chapterId, overrides, updatedAt: nowIso() },
    }
    associations.set(keyOf(mutation), mutation)
    return mutation
  }

  function drop(matches: (mutation: WorkspaceMutation) => boolean): void {
    for (const mutation of all().filter(matches)) queueOf(mutation).delete(keyOf(mutation))
  }

  function acknowledge(mutation: WorkspaceMutation): void {
    acknowledged.add(mutation)
    if (holds(mutation)) queueOf(mutation).delete(keyOf(mutation))
  }

  return {
    all,
    holds,
    fieldsOf,
    setFields,
    setAssociations,
    drop,
    acknowledge,
    isEmpty: () => chapters.size + associations.size === 0,
    wasAcknowledged: (mutation: WorkspaceMutation) => acknowledged.has(mutation),
  }
}

import { applyChange } from '@shared/changes/apply-change'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import { asRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { ChapterAssetAssociationMutation, ChapterMutationPayload, WorkspaceMutation } from './types'

/** The fields of its chapter that a mutation sets. */
export function chapterFieldsOf(mutation: WorkspaceMutation): ChapterMutationPayload {
  return mutation.entityType === 'chapter'
    ? mutation.payload
    : { assetAssociationOverrides: mutation.payload.overrides }
}

/** What an episode has once the change is made to what it has now. */
export function withAssociationChange(
  now: unknown,
  { base, payload: { overrides: own } }: ChapterAssetAssociationMutation,
): ChapterAssetAssociationOverrides {
  if (!base) return own
  const held = normalizeChapterAssetAssociationOverrides(now)
  return normalizeChapterAssetAssociationOverrides(applyChange(held, { base, own }, { late: 'stands' }).value)
}

/** The chapter with the fields that the mutation changes. */
export function withMutation<Chapter extends object>(chapter: Chapter, mutation: WorkspaceMutation): Chapter {
  if (mutation.entityType === 'chapter') return { ...chapter, ...mutation.payload }
  const held = asRecord(chapter).assetAssociationOverrides
  return { ...chapter, assetAssociationOverrides: withAssociationChange(held, mutation) }
}

/** A copy of the map with the mutations laid over their chapters. Those of a missing project or chapter are skipped. */
export function withMutations(
  workspaces: WorkspacePayload['workspaces'],
  mutations: Iterable<WorkspaceMutation>,
): WorkspacePayload['workspaces'] {
  const result = { ...workspaces }
  for (const mutation of mutations) {
    const workspace = result[mutation.projectId]
    const index = workspace?.chapters?.findIndex(({ id }) => id === mutation.entityId) ?? -1
    if (!workspace || index < 0) continue
    const chapters = [...workspace.chapters]
    chapters[index] = withMutation(chapters[index]!, mutation)
    result[mutation.projectId] = { ...workspace, chapters }
  }
  return result
}

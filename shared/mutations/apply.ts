import type { WorkspacePayload } from '@shared/workspace/types'
import type { ChapterMutationPayload, WorkspaceMutation } from './types'

/** The fields of its chapter that a mutation sets. */
export function chapterFieldsOf(mutation: WorkspaceMutation): ChapterMutationPayload {
  return mutation.entityType === 'chapter'
    ? mutation.payload
    : { assetAssociationOverrides: mutation.payload.overrides }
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
    chapters[index] = { ...chapters[index]!, ...chapterFieldsOf(mutation) }
    result[mutation.projectId] = { ...workspace, chapters }
  }
  return result
}

/*
 * Reads the cloud's answer to a patch: which of the records sent it took, and which conflicts it
 * reports for the project.
 */
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { PatchAnswer } from '@shared/cloud-sync/wire'
import { asList, recordList } from '@shared/values'
import type { ProjectConflict } from '../state/conflicts'

/** Without a list, an answer that reports no conflict has taken everything. */
export function acceptedEntities(
  answer: Partial<PatchAnswer>,
  sent: readonly WorkspaceCloudEntity[],
): WorkspaceCloudEntity[] {
  if (!Array.isArray(answer.accepted)) return asList(answer.conflicts).length > 0 ? [] : [...sent]
  // The hash is part of the key: accepting chapter 1 with hash h1 says nothing of a chapter 1 sent
  // with h2. An empty list accepts nothing.
  const keyOf = ({ entityType, entityId, payloadHash }: Partial<Record<string, unknown>>) =>
    JSON.stringify([entityType, entityId, payloadHash])
  const accepted = new Set(recordList(answer.accepted).map(keyOf))
  return sent.filter((entity) => accepted.has(keyOf({ ...entity })))
}

export const reportedConflicts = ({ conflicts = [] }: Partial<PatchAnswer>, projectId: string): ProjectConflict[] =>
  asList(conflicts).length > 0 ? conflicts.map((conflict) => ({ ...conflict, projectId })) : []

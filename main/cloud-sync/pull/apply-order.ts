import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'
import { errorMessage } from '@shared/values'

/** A record stands after those that it refers to. Files come early: many records show them. */
const WORKSPACE_ENTITY_DEPENDENCY_RANK = new Map(
  [...new Set<string>(['project', 'asset', ...WORKSPACE_CLOUD_SYNC_ENTITY_TYPES])].map((type, rank) => [type, rank]),
)

const rankOf = ({ entityType }: WorkspaceEntityChange) =>
  WORKSPACE_ENTITY_DEPENDENCY_RANK.get(entityType) ?? WORKSPACE_ENTITY_DEPENDENCY_RANK.size

/** Deletions first, children before their parents; then the rest, parents before their children. */
export function orderWorkspaceEntityChangesForApply(
  changes: readonly WorkspaceEntityChange[],
): WorkspaceEntityChange[] {
  const deletions = changes.filter(({ op }) => op === 'delete').sort((a, b) => rankOf(b) - rankOf(a))
  return [...deletions, ...changes.filter(({ op }) => op !== 'delete').sort((a, b) => rankOf(a) - rankOf(b))]
}

export function applyWorkspaceEntityChangesInDependencyOrder(
  changes: readonly WorkspaceEntityChange[],
  apply: (change: WorkspaceEntityChange) => void,
): void {
  for (const change of orderWorkspaceEntityChangesForApply(changes)) {
    try {
      apply(change)
    } catch (cause) {
      const { op, entityType, entityId, projectId } = change
      const place = `${op} ${entityType}/${entityId}，项目 ${projectId}`
      throw new Error(`应用云端实体失败（${place}）：${errorMessage(cause, String(cause))}`, { cause })
    }
  }
}

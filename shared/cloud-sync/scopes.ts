import { trimmedText } from '@shared/values'
import type { WorkspaceEntityChange } from './entities'
import { isTeamCanonicalChapterEntityType, isTeamGraphEntityType } from './entity-types'

/** What a patch of a team project writes: characters, scenes, props, their files and their style, or the team's chapters. */
export type TeamWorkspaceWriteScope = 'graph-assets' | 'canonical-chapter'

function isWithin(scope: string, type: string): boolean {
  return scope === 'graph-assets' ? isTeamGraphEntityType(type) : isTeamCanonicalChapterEntityType(type)
}

/** Throws the reason why a team project's patch must not be written. */
export function assertTeamWorkspacePatchAllowed(patch: {
  scope: string | undefined
  changes: readonly Pick<WorkspaceEntityChange, 'entityType'>[]
}): void {
  const { scope, changes } = patch
  if (!scope) throw new Error('TEAM_WORKSPACE_SCOPE_REQUIRED: 团队项目写入必须声明职责域')
  const types = new Set(changes.map(({ entityType }) => trimmedText(entityType)))
  const outside = [...types].filter((type) => !isWithin(scope, type))
  if (outside.length === 0) return
  throw new Error(`TEAM_WORKSPACE_SCOPE_INVALID: 团队 ${scope} 写入包含不属于该职责域的实体：${outside.join(', ')}`)
}

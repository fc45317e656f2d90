// What the channels of team production have in common.
import type { SqliteDatabase } from '@main/support/sqlite'
import { readProjectTitle } from '@main/workspace/project-title'
import type { TeamProductionEvent } from '@shared/channels/team-production'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { TeamProductionActor } from '@shared/cloud-sync/production'
import { scalarText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { currentTeamProductionActor } from './actor'
import { cacheCloudTeamProductionLease } from './leases'
import { createManagedLeases, type ManagedLeases } from './managed-leases'

export interface ProductionDesk extends CloudSyncContext {
  managedLeases: ManagedLeases
  emitTeamProductionEvent(localProjectId: string, type: TeamProductionEvent['type'], payload: object): void
  currentActor(): Promise<TeamProductionActor>
  /** With its binding when the project belongs to a team. */
  openProject(
    localProjectId: string,
  ): Promise<{ db: SqliteDatabase; binding: WorkspaceCloudProjectBinding | undefined }>
}

export function createProductionDesk(context: CloudSyncContext): ProductionDesk {
  const { channels, workspace, cloud, guards, production } = context
  const emitTeamProductionEvent: ProductionDesk['emitTeamProductionEvent'] = (projectId, type, payload) =>
    channels.broadcast('onTeamProductionEvent', { projectId, type, payload })
  return {
    ...context,
    emitTeamProductionEvent,
    managedLeases: createManagedLeases({
      production,
      cacheLease(lease) {
        const db = workspace.getWorkspaceDbIfInitialized()
        if (db) cacheCloudTeamProductionLease(db, lease)
      },
      emitLeaseChanged: (projectId, payload) => emitTeamProductionEvent(projectId, 'lease_changed', payload),
    }),
    currentActor: () => currentTeamProductionActor(cloud),
    async openProject(localProjectId) {
      const db = await workspace.ensureWorkspaceDb()
      if (readProjectTitle(db, localProjectId) === undefined) throw new Error('团队制作作品不存在')
      return { db, binding: await guards.readTeamBinding(db, localProjectId) }
    },
  }
}

/** The ids and keys that a page has sent. Throws `refusal` when one is missing. */
export function requireIds<Name extends string>(
  request: object,
  names: readonly Name[],
  refusal: string,
): Record<Name, string> {
  const ids = names.map((name) => [name, scalarText(Reflect.get(request ?? {}, name))] as const)
  if (ids.some(([, id]) => !id)) throw new Error(refusal)
  return Object.fromEntries(ids) as Record<Name, string>
}

export function requireTeam(binding: WorkspaceCloudProjectBinding | undefined, refusal: string) {
  if (!binding) throw new Error(refusal)
  return binding
}

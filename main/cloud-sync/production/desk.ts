// What the channels of team production have in common.

import type { CloudClient } from '@main/cloud/client'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readProjectTitle } from '@main/workspace/project-title'
import type { TeamProductionEvent } from '@shared/channels/team-production'
import { findValidTeamMembership } from '@shared/cloud/scope'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { TeamProductionActor } from '@shared/cloud-sync/production'
import { scalarText, trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { cacheCloudTeamProductionLease } from './leases'
import { createManagedLeases, type ManagedLeases } from './managed-leases'

/**
 * Reduces free-form role names to three. The name is lowercased and searched, so "Team_Admin"
 * gives admin; owner wins over admin, and anything else, an empty text included, gives editor.
 */
function roleOf(role: string): TeamProductionActor['role'] {
  const name = role.toLowerCase()
  if (name.includes('owner') || name.includes('所有者')) return 'owner'
  return name.includes('admin') || name.includes('管理员') ? 'admin' : 'editor'
}

/** Who acts: the signed-in user in the active team, or whoever sits at this machine. */
async function currentTeamProductionActor(
  cloud: Pick<CloudClient, 'getDuskmerePublicSession'>,
): Promise<TeamProductionActor> {
  // A failed read is treated like being signed out, so local work goes on under the fallback ids
  // below.
  const session = await cloud.getDuskmerePublicSession().catch(() => null)
  // With no session each field is undefined and memberships is an empty list, which leaves the
  // lookup without a match.
  const { user, memberships = [], activeOrganizationId, activeTeamId, deviceId } = session ?? {}
  const membership = findValidTeamMembership(memberships, activeOrganizationId, activeTeamId)
  return {
    id: trimmedText(user?.id) || 'local-user',
    name: trimmedText(user?.displayName) || trimmedText(user?.name) || '本机创作者',
    role: roleOf(trimmedText(membership?.roleNormalized) || trimmedText(membership?.role)),
    disciplines: [],
    deviceId: trimmedText(deviceId) || 'local-device',
  }
}

/**
 * One object handed to the channels: the sync context with the helpers they share.
 */
export interface ProductionDesk extends CloudSyncContext {
  managedLeases: ManagedLeases
  emitTeamProductionEvent(localProjectId: string, type: TeamProductionEvent['type'], payload: object): void
  /**
   * Reads the session again on each call, so a sign-in or a change of team counts from the next
   * call on.
   */
  currentActor(): Promise<TeamProductionActor>
  /** With its binding when the project belongs to a team. */
  openProject(
    localProjectId: string,
  ): Promise<{ db: SqliteDatabase; binding: WorkspaceCloudProjectBinding | undefined }>
}

/**
 * The managed leases are created once per desk, so channels must be given the same desk to see the
 * same set of leases.
 */
export function createProductionDesk(context: CloudSyncContext): ProductionDesk {
  const { channels, workspace, cloud, guards, production } = context
  // Defined ahead of the returned object because the managed leases below use it as well as the
  // channels.
  const emitTeamProductionEvent: ProductionDesk['emitTeamProductionEvent'] = (projectId, type, payload) =>
    channels.broadcast('onTeamProductionEvent', { projectId, type, payload })
  return {
    ...context,
    emitTeamProductionEvent,
    managedLeases: createManagedLeases({
      production,
      cacheLease(lease) {
        // Takes the database only if it is already open. A lease change does not open it, and the
        // local copy is simply not written then; the event is a separate callback.
        const db = workspace.getWorkspaceDbIfInitialized()
        if (db) cacheCloudTeamProductionLease(db, lease)
      },
      emitLeaseChanged: (projectId, payload) => emitTeamProductionEvent(projectId, 'lease_changed', payload),
    }),
    currentActor: () => currentTeamProductionActor(cloud),
    async openProject(localProjectId) {
      // Unlike cacheLease, this opens the database when needed. Nothing is kept between calls, so
      // code that has waited on the cloud calls it again to notice a deleted project or a changed
      // binding.
      const db = await workspace.ensureWorkspaceDb()
      // Only undefined means that the project is missing; one with an empty title still opens.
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
  // A null or undefined request is read as an empty object, so it ends in the caller's refusal and
  // not in a TypeError.
  const ids = names.map((name) => [name, scalarText(Reflect.get(request ?? {}, name))] as const)
  // One empty id refuses the whole request, so the record returned holds a non-empty text for
  // every name asked for.
  if (ids.some(([, id]) => !id)) throw new Error(refusal)
  return Object.fromEntries(ids) as Record<Name, string>
}

/**
 * Returns the same binding with undefined ruled out, so callers can go on without checking again.
 */
export function requireTeam(binding: WorkspaceCloudProjectBinding | undefined, refusal: string) {
  if (!binding) throw new Error(refusal)
  return binding
}

/*
 * Turns the cloud session and the active team's membership into one actor record, where a missing
 * session and an empty field lead to the same local fallbacks.
 */
import type { CloudClient } from '@main/cloud/client'
import { findValidTeamMembership } from '@shared/cloud/scope'
import type { TeamProductionActor } from '@shared/cloud-sync/production'
import { trimmedText } from '@shared/values'

function roleOf(role: string): TeamProductionActor['role'] {
  // Matching is by substring and owner is tested first, so "Owner/Admin" gives owner; an empty
  // role, as without a membership, gives editor.
  const name = role.toLowerCase()
  if (name.includes('owner') || name.includes('所有者')) return 'owner'
  return name.includes('admin') || name.includes('管理员') ? 'admin' : 'editor'
}

/** Who acts: the signed-in user in the active team, or whoever sits at this machine. */
export async function currentTeamProductionActor(
  cloud: Pick<CloudClient, 'getDuskmerePublicSession'>,
): Promise<TeamProductionActor> {
  // A session that cannot be read counts as none, so being offline yields the local actor instead
  // of an error.
  const session = await cloud.getDuskmerePublicSession().catch(() => null)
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

import { trimmedText } from '../values'
import type { ActiveScope, CloudMembership, CloudScope, PublicSession } from './types'

export function normalizeScopeId(value: unknown): string {
  return trimmedText(value)
}

export function isTeamMembership({ organizationId, teamId }: CloudMembership): boolean {
  return Boolean(normalizeScopeId(organizationId) && normalizeScopeId(teamId))
}

export function findValidTeamMembership(memberships: CloudMembership[], organizationId: unknown, teamId: unknown) {
  return memberships.find(
    (membership) =>
      isTeamMembership(membership) &&
      normalizeScopeId(membership.organizationId) === normalizeScopeId(organizationId) &&
      normalizeScopeId(membership.teamId) === normalizeScopeId(teamId),
  )
}

/** An account that belongs to a team always has an active one: its own choice while that is valid, else the first. */
export function normalizeSessionActiveScope<Session extends ActiveScope & { memberships: CloudMembership[] }>(
  session: Session,
): Session {
  const { memberships, activeOrganizationId, activeTeamId } = session
  const active =
    findValidTeamMembership(memberships, activeOrganizationId, activeTeamId) ?? memberships.find(isTeamMembership)
  return { ...session, activeOrganizationId: active?.organizationId ?? null, activeTeamId: active?.teamId ?? null }
}

export function cloudScopeOf({ user, activeOrganizationId, activeTeamId }: PublicSession): CloudScope {
  return { userId: user.id, organizationId: activeOrganizationId, teamId: activeTeamId }
}

/** Names the account and the team in which it works. */
export function cloudScopeKey({ user, activeOrganizationId, activeTeamId }: PublicSession): string {
  return [user.id, activeOrganizationId, activeTeamId].join('\0')
}

export const PAYER_CHANGED = '登录的账号或团队换了，停在这里。再次开始由现在的账号或团队付费。'

/** The cloud bills the team in which an account works. */
export function isSamePayer(a: PublicSession, b: PublicSession): boolean {
  return isSameAccount(a, b) && cloudScopeKey(a) === cloudScopeKey(b)
}

/** Two absent sessions count as the same. */
export function isSameAccount(a: PublicSession | null, b: PublicSession | null): boolean {
  return a?.user.id === b?.user.id && a?.cloudBaseUrl === b?.cloudBaseUrl && a?.deviceId === b?.deviceId
}

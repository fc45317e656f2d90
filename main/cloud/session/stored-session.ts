import { normalizeSessionActiveScope } from '@shared/cloud/scope'
import { secureServiceUrl } from '@shared/cloud/service-url'
import type { ActiveScope, CloudMembership, CloudUser, PublicSession } from '@shared/cloud/types'
import { asList, asRecord, asText, isRecord, parseJson, type UnknownRecord } from '@shared/values'

const REFRESH_MARGIN_MS = 60_000

export interface StoredSession extends PublicSession {
  accessToken: string
  refreshToken: string
  /** A refresh that was begun and whose answer is not saved yet. Its repetition sends the same id. */
  pendingRefreshOperationId?: string
}

/** What a sign-in or a refresh brings. */
export type CloudLogin = Pick<
  StoredSession,
  'user' | 'memberships' | 'accessToken' | 'refreshToken' | 'accessExpiresAt' | 'refreshExpiresAt'
>

export function toPublicSession(session: StoredSession): PublicSession {
  const { accessToken, refreshToken, pendingRefreshOperationId, ...publicFields } = session
  return publicFields
}

export function resolveDuskmereCloudBaseUrl(value: string, defaultUrl: string): string {
  const address = value.trim() || defaultUrl.trim()
  if (!address) throw new Error('尚未设置云服务地址，请设置后重新启动。')
  return secureServiceUrl(address, '云服务')
}

export function isCloudUser(value: unknown): value is CloudUser {
  return isRecord(value) && Boolean(value.id)
}

export function readMemberships(value: unknown): CloudMembership[] {
  return asList(value).filter((entry): entry is CloudMembership => isRecord(entry))
}

const readExpiry = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? value : undefined)

/** Nothing unless the user and both tokens are there. */
export function readLogin(fields: UnknownRecord): CloudLogin | undefined {
  const { user } = fields
  const accessToken = asText(fields.accessToken)
  const refreshToken = asText(fields.refreshToken)
  if (!isCloudUser(user) || !accessToken || !refreshToken) return undefined
  return {
    user,
    memberships: readMemberships(fields.memberships),
    accessToken,
    refreshToken,
    accessExpiresAt: readExpiry(fields.accessExpiresAt),
    refreshExpiresAt: readExpiry(fields.refreshExpiresAt),
  }
}

export function readLoginAnswer(answer: unknown): CloudLogin | undefined {
  const { user, memberships, tokens } = asRecord(answer)
  return Array.isArray(memberships) ? readLogin({ ...asRecord(tokens), user, memberships }) : undefined
}

/** The previous team stays active while the account still belongs to it. */
export function buildSessionFromLogin(
  cloudBaseUrl: string,
  deviceId: string,
  login: CloudLogin,
  previous: ActiveScope | null,
): StoredSession {
  return normalizeSessionActiveScope({
    cloudBaseUrl,
    deviceId,
    ...login,
    activeOrganizationId: previous?.activeOrganizationId ?? null,
    activeTeamId: previous?.activeTeamId ?? null,
  })
}

export function jwtExpiresAt(token: string): number | null {
  const parts = token.split('.')
  if (parts.length !== 3) return null
  const { exp } = asRecord(parseJson(Buffer.from(parts[1] ?? '', 'base64url').toString()))
  return typeof exp === 'number' && Number.isFinite(exp) && exp > 0 ? exp * 1000 : null
}

/** A token of unknown expiry is used until the cloud refuses it. `clockLeadMs` is how much later it is here than there. */
export function shouldRefresh({ accessToken, accessExpiresAt }: StoredSession, clockLeadMs: number): boolean {
  const expiresAt = jwtExpiresAt(accessToken) ?? new Date(accessExpiresAt ?? Number.NaN).getTime()
  return expiresAt - (Date.now() - clockLeadMs) <= REFRESH_MARGIN_MS
}

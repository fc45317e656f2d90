import { asRecord, trimmedText } from '@shared/values'

/** Whose drafts these are: a user's in a team, or in the personal space. */
export interface DraftIdentity {
  userId: string
  tenantKey: string
}

export function draftIdentity(session: unknown): DraftIdentity | undefined {
  const { user, activeTeamId } = asRecord(session)
  const userId = trimmedText(asRecord(user).id)
  const teamId = trimmedText(activeTeamId)
  return userId ? { userId, tenantKey: teamId ? `team:${teamId}` : `personal:${userId}` } : undefined
}

/*
 * Works out what a member may do from one stored row per team and user. Where no row exists the
 * member counts as a leader without disciplines, so storing another role takes rights away.
 * `inWork` looks at ownership before it asks for that row, and `requireLead` turns the resulting
 * role into a 403 refusal.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement, upsertRow } from '@main/workspace/rows/statements'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { parseJson, trimmedList } from '@shared/values'
import { Refusal } from '../http'
import type { Member } from './works'

const TABLE = { name: 'members', key: ['team_id', 'user_id'] }

interface TeamRole {
  /** "leader" until somebody has set another. */
  role: string
  disciplines: string[]
}

/** Who may write the text that a team has agreed on. */
const mayWriteText = (role: string) => role === 'project_manager' || role === 'leader'

export type Members = ReturnType<typeof createMembers>

export function createMembers(db: SqliteDatabase) {
  function inTeam(teamId: string, userId: string): TeamRole {
    const row = statement(db, 'SELECT * FROM members WHERE team_id = ? AND user_id = ?').get(teamId, userId)
    return {
      role: cellText(row?.role) || 'leader',
      disciplines: trimmedList(parseJson(row?.disciplines_json)),
    }
  }

  /** Whoever brought a work to the cloud manages it. */
  function inWork({ ownerType, ownerId, publisherUserId }: CloudProjectRecord, { userId }: Member): string {
    // Whoever asks about a personal work gets `project_manager` here, so access to such a work
    // must be settled before a role is asked for.
    return ownerType === 'personal' || publisherUserId === userId ? 'project_manager' : inTeam(ownerId, userId).role
  }

  function requireLead(work: CloudProjectRecord, member: Member, refusal: string): void {
    if (!mayWriteText(inWork(work, member))) throw new Refusal(403, refusal, { code: 'FORBIDDEN' })
  }

  return {
    inTeam,
    inWork,
    requireLead,

    requireTextRight: (work: CloudProjectRecord, member: Member): void =>
      requireLead(work, member, '当前为团队正式正文，仅项目经理或组长可编辑'),

    // The right is looked up in the caller's own active team, and the row is written for that same
    // team. The result is read back, so it carries the same fallbacks as any later read.
    set(member: Member, userId: string, role: string | null, disciplines: string[]): TeamRole {
      const { teamId } = member
      if (!mayWriteText(inTeam(teamId, member.userId).role)) {
        throw new Refusal(403, '仅项目经理或组长可以调整团队成员的角色', { code: 'FORBIDDEN' })
      }
      const disciplines_json = JSON.stringify(disciplines)
      upsertRow(db, TABLE, { team_id: teamId, user_id: userId, role, disciplines_json })
      return inTeam(teamId, userId)
    },
  }
}

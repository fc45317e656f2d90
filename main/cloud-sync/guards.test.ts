import { openTestWorkspace } from '@main/workspace/testing'
import type { PublicSession } from '@shared/cloud/types'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { expect, it, vi } from 'vitest'
import { createTeamCloudGuards } from './guards'

async function openBoundProject({
  role = 'leader',
  activeTeamId = 'team',
  memberOf = 'team',
  ownerType = 'team',
  status = 'synced',
  works = [] as Partial<CloudProjectRecord>[],
} = {}) {
  const db = await openTestWorkspace().store.ensureWorkspaceDb()
  db.prepare(
    `INSERT INTO cloud_sync_projects (local_project_id, cloud_project_id, owner_type, owner_id, sync_status, created_at,
      updated_at) VALUES ('p', 'cloud', ?, 'team', ?, '', '')`,
  ).run(ownerType, status)
  const memberships = [{ organizationId: 'o', teamId: memberOf, teamName: '雾港组' }]
  const session = { user: { id: 'me' }, activeTeamId, memberships } as unknown as PublicSession
  const fetchBoard = vi.fn(async () => ({ ownerId: 'team', currentUser: { id: 'me', projectRole: role } }))
  const guards = createTeamCloudGuards({
    cloud: { getDuskmerePublicSession: async () => session, activeWorkspaceTeamId: async () => activeTeamId },
    fetchCloudTeamProductionBoard: fetchBoard,
    bootstrapCloudWorkspaceSync: async () => ({ projects: works as CloudProjectRecord[] }),
  })
  return { db, fetchBoard, ...guards }
}

it.each<[string, Parameters<typeof openBoundProject>[0], string | undefined]>([
  ['a personal project', { ownerType: 'personal', activeTeamId: '' }, undefined],
  ['another team', { activeTeamId: 'other' }, '当前正式正文属于团队「雾港组」，请先在顶部切换到该团队后再编辑'],
  ['a member', { role: 'member' }, '当前为团队正式正文，仅项目经理或组长可编辑'],
  ['a project manager', { role: 'project_manager' }, undefined],
])("who may write a team's text: %s", async (_, setup, refusal) => {
  const { db, assertCanWriteCanonicalChapter } = await openBoundProject(setup)
  const check = assertCanWriteCanonicalChapter(db, 'p')
  await (refusal ? expect(check).rejects.toThrow(refusal) : check)
})

it('a known role holds for a while without the cloud', async () => {
  const { db, fetchBoard, assertCanWriteCanonicalChapter } = await openBoundProject()
  await assertCanWriteCanonicalChapter(db, 'p')
  fetchBoard.mockRejectedValue(new Error('连接失败'))
  await assertCanWriteCanonicalChapter(db, 'p')
  const refusal = '无法确认项目经理权限，团队正式正文保持只读。 连接失败'
  await expect(assertCanWriteCanonicalChapter(db, 'p', { forceRefresh: true })).rejects.toThrow(refusal)
  vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() + 13 * 3_600_000)
  await expect(assertCanWriteCanonicalChapter(db, 'p')).rejects.toThrow(refusal)
})

it.each<[Parameters<typeof openBoundProject>[0], string | undefined]>([
  [{}, undefined],
  [{ status: 'archived' }, '该团队云作品已移到回收站，请恢复后再继续。'],
  [{ activeTeamId: 'other' }, '请先在账号设置里切换到该作品所属团队，再发布图片候选。'],
  [{ activeTeamId: 'other', ownerType: 'personal' }, undefined],
])('whose cloud project may be used: %o', async (setup, refusal) => {
  const { db, assertCanUseBoundWorkspaceCloudProject } = await openBoundProject(setup)
  const check = assertCanUseBoundWorkspaceCloudProject(db, 'p', '发布图片候选')
  await (refusal ? expect(check).rejects.toThrow(refusal) : check)
})

it('whoever has left the team goes on with his copy, and publishes nothing more', async () => {
  const { db, ...guards } = await openBoundProject({ activeTeamId: 'other', memberOf: 'other' })
  await guards.assertTeamTextWritable(db, 'p')
  await guards.assertProjectInScope(db, 'p', { teamId: 'other' })
  await expect(guards.assertCanWriteCanonicalChapter(db, 'p')).rejects.toThrow('不属于当前激活团队')

  const member = await openBoundProject({ activeTeamId: 'other' })
  await expect(member.assertTeamTextWritable(member.db, 'p')).rejects.toThrow('请先在顶部切换到该团队')
  await expect(member.assertProjectInScope(member.db, 'p', { teamId: 'other' })).rejects.toThrow('请切换到该作品')
})

it('a project that a teammate has taken out of the recycle bin can be used at once', async () => {
  const works = [{ cloudProjectId: 'cloud', deletedAt: null }]
  const { db, ...guards } = await openBoundProject({ status: 'archived', works })
  await guards.assertCanUseBoundWorkspaceCloudProject(db, 'p')
  await guards.assertProjectInScope(db, 'p', { teamId: 'team' })
})

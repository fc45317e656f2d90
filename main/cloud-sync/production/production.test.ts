import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import { aChapter, aCharacter, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, type Machine, openOnTwoMachines, retrySync, startSharedCloud } from '../testing'

const drama = () =>
  aPayload(
    {
      chapters: ['c1', 'c2'].map((id) => aChapter({ id, title: `第${id}集`, content: `<p>${id}</p>` })),
      characters: [aCharacter({ id: 'hero', name: '林晚' })],
      propItems: [
        { id: 'lamp', name: '灯' },
        { id: 'map', name: '图' },
      ],
    },
    { projects: [aProject({ projectKind: 'short-drama' })] },
  )

type ResultOf<M extends RequestMember> = Extract<AnswerOf<M>, { success: true }> extends { result: infer R } ? R : never

/** The result of a request that succeeds. */
async function ask<M extends RequestMember>({ channels }: Machine, member: M, request: RequestOf<M>) {
  const answer = await channels.invoke(member, request)
  expect(answer).toMatchObject({ success: true })
  return Reflect.get(answer, 'result') as ResultOf<M>
}

const boardOf = (machine: Machine) => ask(machine, 'teamProductionBoard', { projectId: 'p1' })

const SCRIPT = { projectId: 'p1', resourceKey: 'chapter:c1:main' }

async function submit(machine: Machine, content: string) {
  const { workItems } = await boardOf(machine)
  const { id: workItemId } = workItems.find(({ stage, targetId }) => stage === 'script' && targetId === 'c1')!
  const target = { projectId: 'p1', workItemId, targetType: 'chapter', targetId: 'c1' }
  const revision = await ask(machine, 'teamProductionRevisionCreate', { ...target, payload: { title: '新', content } })
  return { projectId: 'p1', workItemId, revisionId: revision.id }
}

const textOf = ({ db }: Machine) => db.prepare("SELECT content FROM chapters WHERE id = 'c1'").pluck().get()
const versionsOf = ({ db }: Machine) => db.prepare('SELECT content FROM chapter_versions').pluck().all()

it('only who holds the lease publishes, and the text reaches the whole team', async () => {
  const { a, b } = await openOnTwoMachines('team', drama())
  expect((await boardOf(a)).workItems).toHaveLength(11)
  const held = await ask(a, 'teamProductionLeaseAcquire', SCRIPT)
  expect(await ask(b, 'teamProductionLeaseAcquire', SCRIPT)).toMatchObject({ acquired: false, reason: 'held-by-other' })
  const late = await submit(a, '<p>甲的稿</p>')

  const { leaseId } = held.lease
  await ask(b, 'teamProductionLeaseForceRelease', { projectId: 'p1', leaseId, reason: '换人' })
  const next = await ask(b, 'teamProductionLeaseAcquire', SCRIPT)
  expect(next.lease.fencingToken).toBeGreaterThan(held.lease.fencingToken)
  expect(await a.channels.invoke('teamProductionRevisionPublish', { ...late, lease: held.lease })).toEqual({
    success: false,
    error: '编辑租约已失效，候选版本已保留但不能覆盖正式版',
    code: expect.anything(),
  })

  const published = await submit(b, '<p>乙的稿</p>')
  const result = await ask(b, 'teamProductionRevisionPublish', { ...published, lease: next.lease })
  expect(result).toMatchObject({ revision: { state: 'published' }, workItem: { status: 'done', baseRevision: 1 } })
  expect([textOf(b), versionsOf(b)]).toEqual(['<p>乙的稿</p>', ['<p>c1</p>']])
  expect(await retrySync(b)).toMatchObject({ errors: [], state: { status: 'synced', pendingEntities: 0 } })
  await retrySync(a)
  expect(textOf(a)).toBe('<p>乙的稿</p>')
})

/** A drama that no cloud knows. */
async function openAlone(payload = drama()) {
  const { addMachine } = await startSharedCloud()
  return addMachine('甲', payload)
}

it('a project without a team has its board here, and a publication replaces the one before', async () => {
  const machine = await openAlone()
  expect(await boardOf(machine)).toMatchObject({
    ownerType: 'local',
    cloudReady: true,
    readOnlyReason: '当前作品尚未绑定团队云；制作台仅在本机生效。',
    currentUser: { name: '甲', projectRole: 'project_manager' },
  })
  const { lease } = await ask(machine, 'teamProductionLeaseAcquire', SCRIPT)
  const first = await submit(machine, '<p>一稿</p>')
  const draft = { projectId: 'p1', workItemId: first.workItemId, resourceKey: SCRIPT.resourceKey }
  await ask(machine, 'teamProductionDraftSave', { ...draft, content: '<p>手稿</p>' })
  await ask(machine, 'teamProductionRevisionPublish', { ...first, lease })
  const second = await submit(machine, '<p>二稿</p>')
  await ask(machine, 'teamProductionRevisionPublish', { ...second, lease })

  const { workItems, revisions, drafts } = await boardOf(machine)
  expect(workItems.find(({ id }) => id === first.workItemId)).toMatchObject({ status: 'done', baseRevision: 2 })
  expect(revisions.map(({ id, state }) => [id, state])).toEqual([
    [second.revisionId, 'published'],
    [first.revisionId, 'superseded'],
  ])
  expect(drafts).toMatchObject([{ content: '<p>手稿</p>', status: 'submitted' }])
  expect([textOf(machine), versionsOf(machine)]).toEqual(['<p>二稿</p>', ['<p>c1</p>', '<p>一稿</p>']])
  expect(machine.channels.events('onWorkspacePatch').at(-1)).toMatchObject({ writtenBodies: { c1: 2 } })
})

it('a version that has no place here any more is kept and not published', async () => {
  const machine = await openAlone()
  const { lease } = await ask(machine, 'teamProductionLeaseAcquire', SCRIPT)
  const candidate = await submit(machine, '<p>稿</p>')
  await edit(machine, (page) => page.workspaces.p1!.chapters.shift())
  const answer = await machine.channels.invoke('teamProductionRevisionPublish', { ...candidate, lease })
  expect(answer).toEqual({ success: false, error: '本地分集已不存在，候选版本仍然保留' })
  expect((await boardOf(machine)).revisions).toMatchObject([{ state: 'submitted' }])
})

it('a published split document joins those of its episode', async () => {
  const machine = await openAlone()
  const resourceKey = 'parallel:c1:shots'
  const { lease, workItem } = await ask(machine, 'teamProductionBoard', { projectId: 'p1' }).then(() =>
    ask(machine, 'teamProductionLeaseAcquire', { projectId: 'p1', resourceKey }),
  )
  const ids = { projectId: 'p1', workItemId: workItem!.id }
  const publish = async (targetId: string) => {
    const payload = aParallelDocument({ id: 'shots', chapterId: 'c1', content: '<p>镜头一</p>' })
    const target = { targetType: 'chapter_parallel_document', targetId }
    const { id: revisionId } = await ask(machine, 'teamProductionRevisionCreate', { ...ids, ...target, payload })
    return machine.channels.invoke('teamProductionRevisionPublish', { ...ids, revisionId, lease })
  }
  expect(await publish('other')).toMatchObject({ error: '拆分稿候选身份无效，云端候选仍然保留' })
  expect(await publish('shots')).toMatchObject({ success: true })
  expect((await machine.load()).workspaces.p1!.chapterParallelDocuments).toMatchObject([
    { id: 'shots', content: '<p>镜头一</p>' },
  ])
})

it.each([
  ['canvas', { status: 'done' }, '画布与审片工作单只用于排班，只能领取、释放或转派'],
  ['canvas', { status: 'done', assigneeUserId: 'self' }, { status: 'assigned', assigneeName: '甲' }],
  ['final_review', { assigneeUserId: null }, { status: 'todo', assigneeUserId: '' }],
  ['script', { status: 'approved' }, '画布与审片以外的工作单不能进入审片决策状态'],
  ['script', { status: 'done' }, '不允许从 todo 切换到 done'],
])('a change of a %s item: %o', async (stage, change, outcome) => {
  const machine = await openAlone()
  const { id: workItemId } = (await boardOf(machine)).workItems.find((item) => item.stage === stage)!
  const answer = await machine.channels.invoke('teamProductionWorkItemUpdate', {
    projectId: 'p1',
    workItemId,
    ...change,
  })
  expect(answer).toMatchObject(typeof outcome === 'string' ? { error: outcome } : { result: outcome })
})

it('the board of a team stays readable whatever ails its cloud, and says what it is', async () => {
  const { cloud, a, cloudProjectId } = await openOnTwoMachines('team', drama())
  const { workItems } = await boardOf(a)
  const path = `/api/desktop/workspace-sync/projects/${cloudProjectId}/collaboration/board`
  const { release } = cloud.fault({ path, status: 500, times: Number.POSITIVE_INFINITY })
  const cut = await boardOf(a)
  expect(cut).toMatchObject({ cloudReady: false, collaborationProtocolVersion: 0, ownerType: 'team', workItems })
  expect(cut.readOnlyReason).toMatch(/^团队云暂时不可达；/)
  release()
  await ask(a, 'archiveWorkspaceCloudProject', { projectId: 'p1' })
  await a.db.prepare("UPDATE cloud_sync_projects SET sync_status = 'synced', cloud_project_id = ?").run(cloudProjectId)
  expect((await boardOf(a)).readOnlyReason).toMatch(/^该团队云作品已移到回收站；/)
})

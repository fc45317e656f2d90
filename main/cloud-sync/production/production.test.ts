/*
 * Runs the team production channels on whole test machines with a shared test cloud, some projects
 * standing alone and others opened on two machines. Most tests follow the path of a publication:
 * read the board for a work item, acquire the lease on its resource, create a revision, and
 * publish it under that lease. Results are read back from the board, the database or the
 * workspace, so a test sees what was stored and not just what a channel answered.
 */
import { accepted } from '@main/workspace/testing'
import { aChapter, aCharacter, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, type Machine, openOnTwoMachines, startSharedCloud } from '../testing'

/**
 * Each episode's text is its own id in a paragraph, so a later check can tell the original text
 * from a published one. With two episodes, one can be removed and the drama still has another.
 */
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

const boardOf = async ({ channels }: Machine) =>
  accepted(await channels.invoke('teamProductionBoard', { projectId: 'p1' })).result

/**
 * Hands back refused acquisitions too, since a lease held by another is a result with `acquired:
 * false` and not an error.
 */
const acquire = async ({ channels }: Machine, resourceKey = 'chapter:c1:main') =>
  accepted(await channels.invoke('teamProductionLeaseAcquire', { projectId: 'p1', resourceKey })).result

/** A version of the first episode's script, ready to be published. */
async function submit(machine: Machine, content: string) {
  // Work item ids are not known beforehand, so the item is looked up on the board by its stage and
  // episode.
  const { workItems } = await boardOf(machine)
  const { id: workItemId } = workItems.find(({ stage, targetId }) => stage === 'script' && targetId === 'c1')!
  const target = { projectId: 'p1', workItemId, targetType: 'chapter', targetId: 'c1' }
  const answer = await machine.channels.invoke('teamProductionRevisionCreate', { ...target, payload: { content } })
  return { projectId: 'p1', workItemId, revisionId: accepted(answer).result.id }
}

/**
 * Straight from the tables, so that nothing the board or the page keeps can hide what a
 * publication wrote.
 */
const textOf = ({ db }: Machine) => db.prepare("SELECT content FROM chapters WHERE id = 'c1'").pluck().get()
const versionsOf = ({ db }: Machine) => db.prepare('SELECT content FROM chapter_versions').pluck().all()

/** A drama that no cloud knows. */
async function openAlone(payload = drama()) {
  // The test cloud runs, but the project is not bound to it, so leases and revisions stay on the
  // machine.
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
  const { lease } = await acquire(machine)
  const first = await submit(machine, '<p>一稿</p>')
  // A draft by hand with a text of its own, which shows below that publishing takes the revision's
  // text and not the draft's.
  const draft = { ...first, resourceKey: lease.resourceKey, content: '<p>手稿</p>' }
  accepted(await machine.channels.invoke('teamProductionDraftSave', draft))
  accepted(await machine.channels.invoke('teamProductionRevisionPublish', { ...first, lease }))
  const second = await submit(machine, '<p>二稿</p>')
  // Uses the same lease again: a publication does not end it.
  accepted(await machine.channels.invoke('teamProductionRevisionPublish', { ...second, lease }))

  const { workItems, revisions, drafts } = await boardOf(machine)
  expect(workItems.find(({ id }) => id === first.workItemId)).toMatchObject({ status: 'done', baseRevision: 2 })
  // The newest comes first, and only one revision stays published.
  expect(revisions.map(({ id, state }) => [id, state])).toEqual([
    [second.revisionId, 'published'],
    [first.revisionId, 'superseded'],
  ])
  // The draft is marked as submitted but keeps its text.
  expect(drafts).toMatchObject([{ content: '<p>手稿</p>', status: 'submitted' }])
  // The chapter holds the second text. The versions hold the two it replaced, the original and the
  // first publication, and neither contains the draft.
  expect([textOf(machine), versionsOf(machine)]).toEqual(['<p>二稿</p>', ['<p>c1</p>', '<p>一稿</p>']])
  expect(machine.channels.events('onWorkspacePatch').at(-1)).toMatchObject({ writtenBodies: { c1: 2 } })
})

it('a version that has no place here any more is kept and not published', async () => {
  const machine = await openAlone()
  const { lease } = await acquire(machine)
  const candidate = await submit(machine, '<p>稿</p>')
  // Takes away the first episode after its candidate was submitted, so the revision exists while
  // its target does not.
  await edit(machine, (page) => page.workspaces.p1!.chapters.shift())
  const answer = await machine.channels.invoke('teamProductionRevisionPublish', { ...candidate, lease })
  expect(answer).toEqual({ success: false, error: '本地分集已不存在，候选版本仍然保留' })
  // Still `submitted`, so the refused publication has neither used up nor discarded the candidate.
  expect((await boardOf(machine)).revisions).toMatchObject([{ state: 'submitted' }])
})

it('a published split document joins those of its episode', async () => {
  const machine = await openAlone()
  await boardOf(machine)
  // The grant also brings the work item that belongs to the resource key, and the revisions below
  // are created for it.
  const { lease, workItem } = await acquire(machine, 'parallel:c1:shots')
  const ids = { projectId: 'p1', workItemId: workItem!.id }
  // The document inside the payload is `shots` in both calls; only the target id changes. `other`
  // therefore contradicts its own payload, which is found at publication and not when the revision
  // is created.
  const publish = async (targetId: string) => {
    const payload = aParallelDocument({ id: 'shots', chapterId: 'c1', content: '<p>镜头一</p>' })
    const target = { targetType: 'chapter_parallel_document', targetId }
    const answer = await machine.channels.invoke('teamProductionRevisionCreate', { ...ids, ...target, payload })
    const revisionId = accepted(answer).result.id
    return machine.channels.invoke('teamProductionRevisionPublish', { ...ids, revisionId, lease })
  }
  expect(await publish('other')).toMatchObject({ error: '拆分稿候选身份无效，云端候选仍然保留' })
  // The same lease still serves after the refusal.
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
  // A fresh machine for each row, so that no change carries over into the next one.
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
  const { cloud, a, b, cloudProjectId } = await openOnTwoMachines('team', drama())
  // Read while the cloud still answers; the board must show these same items once it does not.
  const { workItems } = await boardOf(a)
  const path = `/api/desktop/workspace-sync/projects/${cloudProjectId}/collaboration/board`
  // The fault has no limit, so it lasts through repeated requests until it is released. It covers
  // the board's path alone.
  const { release } = cloud.fault({ path, status: 500, times: Number.POSITIVE_INFINITY })
  const cut = await boardOf(a)
  expect(cut).toMatchObject({ cloudReady: false, collaborationProtocolVersion: 0, ownerType: 'team', workItems })
  expect(cut.readOnlyReason).toMatch(/^团队云暂时不可达；/)
  // The cloud has to answer again, or the next board would once more report it as unreachable and
  // not as moved to the trash.
  release()
  // A teammate has put it there, and this machine has not heard of it.
  accepted(await b.channels.invoke('archiveWorkspaceCloudProject', { projectId: 'p1' }))
  expect((await boardOf(a)).readOnlyReason).toMatch(/^该团队云作品已移到回收站；/)
})

it('a lease that all can see on the board is its holder’s alone', async () => {
  const { a, b, cloudProjectId } = await openOnTwoMachines('team', drama())
  const { lease } = await acquire(a)
  // The second machine sends the right lease id and token and is still refused, so knowing them
  // does not make it the holder.
  await expect(b.production.heartbeatCloudTeamProductionLease({ cloudProjectId, lease })).rejects.toThrow('已失效')
  // Raises no error, yet has no effect; the acquisition at the end of the test proves that.
  await b.production.releaseCloudTeamProductionLease({ cloudProjectId, lease })
  const { user } = (await b.cloud.getDuskmerePublicSession())!
  // Sets the second user to a plain member, so that the forced release is tried with that role.
  const member = { projectId: 'p1', userId: user.id, role: 'member' }
  accepted(await a.channels.invoke('teamProductionMemberUpdate', member))
  const forced = { projectId: 'p1', leaseId: lease.leaseId, reason: '换人' }
  expect(await b.channels.invoke('teamProductionLeaseForceRelease', forced)).toMatchObject({ success: false })
  // The refusal names the lease with its first id, so neither the release nor the forced release
  // has ended it.
  expect(await acquire(b)).toMatchObject({ acquired: false, lease: { leaseId: lease.leaseId } })
})

it('a final review is decided once, and a team’s board shows it beside the cloud’s part', async () => {
  const { a } = await openOnTwoMachines('team', drama())
  const submitted = { projectId: 'p1', chapterId: 'c1', revisionSet: { script: 'r1' } }
  const { id: reviewId } = accepted(await a.channels.invoke('teamProductionFinalReviewCreate', submitted)).result
  // Both decisions carry the same note, so it is the status on the board that shows which one
  // counted.
  const decide = (status: 'approved' | 'needs_changes') =>
    a.channels.invoke('teamProductionFinalReviewDecide', { projectId: 'p1', reviewId, status, note: '节奏偏慢' })
  accepted(await decide('needs_changes'))
  // The opposite verdict comes too late: a decided review is closed, and a new one has to be
  // submitted.
  expect(await decide('approved')).toEqual({ success: false, error: '这次审片已有结论，请重新提交审片' })
  // The board holds exactly one review, with the first verdict and its note, while `cloudReady`
  // shows that the cloud's part was read as well.
  expect(await boardOf(a)).toMatchObject({
    cloudReady: true,
    finalReviews: [{ ...submitted, status: 'needs_changes', decisionNote: '节奏偏慢' }],
  })
})

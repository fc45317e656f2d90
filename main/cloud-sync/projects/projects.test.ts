import { AUTHOR } from '@main/cloud/testing'
import { editChapter } from '@main/workspace/testing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { JOIN_UNCONFIRMED, TITLE_UNCONFIRMED } from '@shared/cloud-sync/binding'
import { documentsByWork } from '@shared/knowledge/document-owners'
import {
  aChapter,
  aCharacter,
  aKnowledgeDocument,
  aParallelDocument,
  aPayload,
  aProject,
} from '@shared/testing/builders'
import { nowIso } from '@shared/values'
import { expect, it } from 'vitest'
import { sendCanonicalChapter } from '../chapters/send-chapter'
import { pullCloudChangesForBoundProject } from '../pull/pull'
import { edit, type Machine, openOnTwoMachines, retrySync, startSharedCloud } from '../testing'

const drama = () => aPayload({ chapters: [aChapter({ id: 'c1', content: '<p>夜雨</p>' })] })

const write = (machine: Machine, content: string) => edit(machine, (page) => editChapter(page, 'c1', { content }))
async function readBook(machine: Machine) {
  const { chapters, chapterVersions } = (await machine.stored()).workspaces.p1!
  return { text: chapters[0]!.content, versions: chapterVersions.map(({ title, content }) => title + content) }
}

/** Both have written the first episode, and A's text is the team's by now. */
async function openContested() {
  const machines = await openOnTwoMachines('team', drama())
  const { a, b } = machines
  await write(a, '<p>甲稿</p>')
  await write(b, '<p>乙稿</p>')
  expect(await sendCanonicalChapter(a, 'p1', 'c1')).toEqual([])
  expect(await retrySync(b)).toMatchObject({ state: { status: 'conflict', conflictCount: 1 } })
  const conflictId = b.db
    .prepare<[], string>("SELECT id FROM cloud_sync_conflicts WHERE status = 'open'")
    .pluck()
    .get()!
  return { ...machines, conflictId }
}

it.each([
  ['the local text of a conflict', '<p>乙稿</p>'],
  ['the text from before the conflict, to which an author has gone back,', '<p>夜雨</p>'],
])('%s becomes the team’s', async (_, text) => {
  const { a, b, conflictId } = await openContested()
  await write(b, text)
  const request = { conflictId, resolution: 'local' } as const
  expect(await b.channels.invoke('resolveWorkspaceCloudConflict', request)).toMatchObject({
    success: true,
    result: { resolved: true, overview: { projects: [{ status: 'synced' }] } },
  })
  await retrySync(a)
  expect(await readBook(a)).toEqual({ text, versions: ['第1章：开篇<p>甲稿</p>'] })
  expect(await b.channels.invoke('resolveWorkspaceCloudConflict', request)).toMatchObject({
    result: { resolved: false },
  })
})

it.each([
  ['copy', '第1章：开篇（冲突副本）'],
  ['remote', '第1章：开篇'],
] as const)('with "%s" the cloud’s texts are taken, and the local ones are versions', async (resolution, title) => {
  const { b, conflictId } = await openContested()
  await edit(b, (page) => editChapter(page, 'c1', { humanizedContent: '乙改过的稿' }))
  const answer = await b.channels.invoke('resolveWorkspaceCloudConflict', { conflictId, resolution })
  expect(answer).toMatchObject({ success: true, result: { resolved: true } })
  const { text, versions } = await readBook(b)
  expect([text, ...versions.sort()]).toEqual([
    '<p>甲稿</p>',
    `${title}<p>乙稿</p>`,
    `${title}（去 AI 版）<p>乙改过的稿</p>`,
  ])
  expect(await retrySync(b)).toMatchObject({ state: { status: 'synced', conflictCount: 0 } })
})

it.each([
  ['copy', '第1章：开篇（冲突副本）'],
  ['local', '第1章：开篇'],
] as const)(
  'with "%s" a chapter that was deleted elsewhere comes back to its place with all that belongs to it',
  async (resolution, title) => {
    const chapterVersions = [{ ...aChapter(), id: 'old', chapterId: 'c1', content: '<p>旧稿</p>', createdAt: nowIso() }]
    const book = {
      chapters: [aChapter(), aChapter({ id: 'c2', title: '第2章' })],
      chapterVersions,
      chapterParallelDocuments: [aParallelDocument({ id: 'split' })],
    }
    const { a, b } = await openOnTwoMachines('personal', aPayload(book))
    await edit(a, (page) => void page.workspaces.p1!.chapters.shift())
    await retrySync(a)
    await write(b, '<p>乙稿</p>')
    expect(await retrySync(b)).toMatchObject({ state: { conflictCount: 1 } })
    const conflictId = b.db
      .prepare<[], string>("SELECT id FROM cloud_sync_conflicts WHERE status = 'open'")
      .pluck()
      .get()!
    const answer = await b.channels.invoke('resolveWorkspaceCloudConflict', { conflictId, resolution })
    expect(answer).toMatchObject({ success: true, result: { resolved: true } })
    for (const machine of [b, a, b]) await retrySync(machine)
    for (const machine of [a, b]) {
      const { chapters, chapterVersions, chapterParallelDocuments } = (await machine.stored()).workspaces.p1!
      // Boards of the canvas, outlines and reviews know it by its id.
      const chapterId = 'c1'
      expect(chapters).toMatchObject([{ id: chapterId, title, content: '<p>乙稿</p>' }, { id: 'c2' }])
      expect(chapterVersions).toMatchObject([{ id: 'old', chapterId, content: '<p>旧稿</p>' }])
      expect(chapterParallelDocuments).toMatchObject([{ id: 'split', chapterId }])
    }
  },
)

it('a text that the cloud refuses leaves its conflict open', async () => {
  const { cloud, b, cloudProjectId, conflictId } = await openContested()
  cloud.fault({ path: `/api/desktop/workspace-sync/projects/${cloudProjectId}/patch`, status: 403 })
  const answer = await b.channels.invoke('resolveWorkspaceCloudConflict', { conflictId, resolution: 'local' })
  expect(answer).toMatchObject({ success: false })
  expect(await retrySync(b)).toMatchObject({ state: { status: 'conflict' } })
})

it('what is kept on this machine does not become the team’s', async () => {
  const { b, conflictId, cloud } = await openContested()
  await b.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  const sent = cloud.requests.length
  const paused = { success: false, error: '该项目已暂停团队同步，请先恢复团队同步' }
  const one = { conflictId, resolution: 'local' } as const
  expect(await b.channels.invoke('resolveWorkspaceCloudConflict', one)).toMatchObject(paused)
  const version = { projectId: 'p1', historyId: '1' }
  expect(await b.channels.invoke('restoreWorkspaceCloudProjectHistory', version)).toMatchObject(paused)
  const all = { projectId: 'p1', resolution: 'local' } as const
  expect(await b.channels.invoke('resolveWorkspaceCloudProjectConflicts', all)).toMatchObject({
    success: true,
    result: { resolved: 1, localPush: { error: paused.error } },
  })
  expect(cloud.requests.slice(sent).filter(({ method }) => method !== 'GET')).toEqual([])
})

it('a project goes into the recycle bin and comes back', async () => {
  const { a, b, cloudProjectId } = await openOnTwoMachines('team', drama())
  const request = { ownerType: 'team', includeArchived: true } as const
  const archivedOnes = async () => {
    const answer = await b.channels.invoke('getWorkspaceCloudProjectPreviews', request)
    return answer.success && answer.result.projects.map((project) => project.boundLocalProjectId)
  }
  expect(await a.channels.invoke('archiveWorkspaceCloudProject', { projectId: 'p1' })).toMatchObject({ success: true })
  expect(await archivedOnes()).toEqual(['p1'])
  expect(await retrySync(b)).toMatchObject({ state: { status: 'archived' } })
  expect(await retrySync(b)).toMatchObject({
    errors: [],
    warnings: [{ warning: '该团队云作品已移到回收站，请恢复后再继续。' }],
  })
  expect(await b.channels.invoke('unarchiveWorkspaceCloudProject', { cloudProjectId })).toMatchObject({ success: true })
  expect(await archivedOnes()).toEqual([])
  for (const machine of [b, a])
    expect(await retrySync(machine)).toMatchObject({ errors: [], warnings: [], state: { status: 'synced' } })
})

it('an earlier version of a team’s project comes back everywhere', async () => {
  const { a, b } = await openOnTwoMachines('team', drama())
  await write(a, '<p>甲稿</p>')
  await sendCanonicalChapter(a, 'p1', 'c1')
  await retrySync(b)
  const histories = await b.channels.invoke('getWorkspaceCloudProjectHistories', { projectId: 'p1' })
  const historyId = (histories.success && histories.result.at(-1)?.id) || ''
  const restored = await b.channels.invoke('restoreWorkspaceCloudProjectHistory', { projectId: 'p1', historyId })
  expect(restored).toMatchObject({ success: true })
  await retrySync(a)
  for (const machine of [a, b]) expect((await readBook(machine)).text).toBe('<p>夜雨</p>')
})

it.each<[string, object, string]>([
  ['without a confirmation', { userConfirmed: 'true' }, '必须由用户明确确认后才能加入团队云'],
  ['of a mere title', { projectId: 'title' }, '这个本地作品只有项目标题'],
  ['of nothing', { projectId: 'gone' }, '未找到本地项目'],
])('refuses an import %s', async (_, request, error) => {
  const { addMachine } = await startSharedCloud()
  const { channels, db } = await addMachine('甲', drama())
  db.exec("INSERT INTO projects (id, title) VALUES ('title', '雾港')")
  const answer = await channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true, ...request })
  expect(answer).toMatchObject({ success: false, error: expect.stringContaining(error) })
})

it.each<CloudOwnerType>(['personal', 'team'])(
  'imports a %s project once, whoever asks how often',
  async (ownerType) => {
    const { cloud, addMachine } = await startSharedCloud()
    const a = await addMachine('甲', drama())
    const request = { projectId: 'p1', userConfirmed: true, ownerType }
    cloud.fault({ path: '/api/desktop/workspace-sync/projects/import-local', close: 'before-answer' })
    const answers = [1, 2, 3].map(() => a.channels.invoke('importLocalCloudProject', request))
    expect(await Promise.all(answers)).toMatchObject([
      { success: false },
      { success: true, result: { recoveredExistingImport: true } },
      { success: false, error: '该作品已绑定云端，请使用推送变更' },
    ])
    expect(await retrySync(a)).toMatchObject({ pushed: 0, state: { status: 'synced', lastError: '' } })
  },
)

it('a team’s work that only bears the id of a private one is not joined with it', async () => {
  const { cloud, addMachine } = await startSharedCloud()
  const a = await addMachine('甲', aPayload({ characters: [aCharacter({ id: 'theirs', name: '沈渡' })] }))
  await a.channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true, ownerType: 'team' })
  const own = aPayload(
    { characters: [aCharacter({ id: 'own', name: '秘密' })] },
    { projects: [aProject({ title: '私稿' })] },
  )
  const b = await addMachine('乙', own)
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType: 'team' })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  const opened = await b.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  await b.flush('p1')
  expect(cloud.requestsTo(({ text }) => text.includes('秘密'))).toEqual([])
  expect(opened).toMatchObject({ success: false, error: '本机另一部作品与这部云端作品编号相同，因此没有打开' })

  const request = { projectId: 'p1', userConfirmed: true, ownerType: 'team' } as const
  const joined = await b.channels.invoke('importLocalCloudProject', request)
  expect(joined).toMatchObject({ success: false, error: expect.stringContaining('另一部作品与它编号相同') })
  await b.flush('p1')
  for (const [machine, id] of [[a, 'theirs'] as const, [b, 'own'] as const]) {
    expect((await machine.stored()).workspaces.p1!.characters).toMatchObject([{ id }])
  }
})

it.each([
  ['雾港来信', {}],
  ['渡口', { title: '渡口', formerIds: ['p1'] }],
])(
  'a work that the team has under another id is uploaded a second time only when its author agrees: %s',
  async (_, now) => {
    const { cloud, addMachine } = await startSharedCloud()
    const a = await addMachine('甲', drama())
    await a.channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true, ownerType: 'team' })
    const { projects, workspaces, ...library } = drama()
    // As an archive makes it.
    const own = { ...library, projects: [{ ...projects[0]!, ...now, id: 'p2' }], workspaces: { p2: workspaces.p1! } }
    const b = await addMachine('乙', own)
    const request = { projectId: 'p2', userConfirmed: true, ownerType: 'team' } as const
    const refused = { success: false, code: TITLE_UNCONFIRMED, error: expect.stringContaining('已有一部“雾港来信”') }
    expect(await b.channels.invoke('importLocalCloudProject', request)).toMatchObject(refused)
    expect(cloud.requestsTo(({ text }) => text.includes('"p2"'))).toEqual([])
    const agreed = await b.channels.invoke('importLocalCloudProject', { ...request, joinConfirmed: true })
    expect(agreed).toMatchObject({ success: true })
  },
)

it('a private work is joined with a teammate’s copy of it only when its author agrees', async () => {
  const { cloud, addMachine } = await startSharedCloud()
  const a = await addMachine('甲', drama())
  await a.channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true, ownerType: 'team' })
  // The same title, the same chapter.
  const b = await addMachine('乙', aPayload({ ...drama().workspaces.p1, characters: [aCharacter({ name: '秘密' })] }))
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType: 'team' })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  const isSent = () => cloud.requestsTo(({ text }) => text.includes('秘密')).length > 0
  const open = { cloudProjectId, ownerType: 'team' } as const
  const share = { projectId: 'p1', userConfirmed: true, ownerType: 'team' } as const
  const question = { success: false, code: JOIN_UNCONFIRMED, error: expect.stringContaining('雾港来信') }

  expect(await b.channels.invoke('pullWorkspaceCloudProject', open)).toMatchObject(question)
  expect(await b.channels.invoke('importLocalCloudProject', share)).toMatchObject(question)
  await b.flush('p1')
  expect(isSent()).toBe(false)

  const agreed = await b.channels.invoke('pullWorkspaceCloudProject', { ...open, joinConfirmed: true })
  expect(agreed).toMatchObject({ success: true })
  await b.flush('p1')
  expect(isSent()).toBe(true)
})

it('a work that the cloud of a new computer does not know is free, is shared anew, and finds its former cloud', async () => {
  const { a, cloud } = await openOnTwoMachines('team', drama())
  const moveTo = (cloudBaseUrl: string) => a.cloud.loginDuskmere({ ...AUTHOR, username: '甲', cloudBaseUrl })
  const listWorks = () => a.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType: 'team' })
  const { cloud: next } = await startSharedCloud()
  await moveTo(next.url)
  expect(await retrySync(a)).toMatchObject({ state: { status: 'unknown', cloudProjectId: '' } })
  await a.guards.assertCanWriteCanonicalChapter(a.db, 'p1')

  await moveTo(cloud.url)
  await listWorks()
  expect(await retrySync(a)).toMatchObject({ errors: [], state: { status: 'synced' } })

  await moveTo(next.url)
  await retrySync(a)
  await write(a, '<p>新稿</p>')
  const request = { projectId: 'p1', userConfirmed: true, ownerType: 'team' } as const
  expect(await a.channels.invoke('importLocalCloudProject', request)).toMatchObject({
    success: true,
    result: { chapterVerification: { verified: true } },
  })
  expect(await retrySync(a)).toMatchObject({ errors: [], state: { status: 'synced' } })
  expect(await listWorks()).toMatchObject({ result: { projects: [{ boundLocalProjectId: 'p1' }] } })
})

it('a work joins the team that its author has agreed to, or none', async () => {
  const { cloud, addMachine } = await startSharedCloud()
  const a = await addMachine('甲', drama())
  const switchTo = (activeTeamId: string) =>
    a.cloud.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId })
  const request = { projectId: 'p1', userConfirmed: true, ownerType: 'team', teamId: 'team-novel' } as const
  const refusal = { success: false, error: expect.stringContaining('作品没有加入团队云') }
  await switchTo('team-novel')

  const slow = cloud.fault({ path: '/api/desktop/workspace-sync/capabilities', stall: 'answer' })
  const answer = a.channels.invoke('importLocalCloudProject', request)
  await cloud.waitForRequest('/api/desktop/workspace-sync/capabilities')
  await switchTo('team-drama')
  slow.release()
  expect(await answer).toMatchObject(refusal)
  expect(await a.channels.invoke('importLocalCloudProject', request)).toMatchObject(refusal)

  await switchTo('team-novel')
  expect(await a.channels.invoke('importLocalCloudProject', request)).toMatchObject({
    success: true,
    result: { import: { ownerId: 'team-novel' } },
  })
})

it('a first upload names the card whose picture is lost until that is gone, and misses no text that a reference work never had', async () => {
  const { addMachine } = await startSharedCloud()
  const lost = 'assets/projects/p1/characters/keeper/lost.png'
  const characters = [aCharacter({ id: 'keeper', name: '周砚', characterImages: [lost] })]
  const library = { projects: [aProject({ selectedReferenceWorkIds: ['book'] })], referenceWorks: [{ id: 'book' }] }
  const a = await addMachine('甲', aPayload({ characters }, library))
  const answer = await a.channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true })
  expect(answer).toMatchObject({ error: expect.stringContaining('：1 个本地文件不存在。') })
  const pending = { importStage: 'import-pending-assets', total: 2, failed: 1, error: '本机找不到：周砚：lost.png' }
  const told = () => a.channels.events('onWorkspaceCloudSyncStatus')
  expect(told()).toContainEqual(expect.objectContaining(pending))

  await a.flush('p1')
  expect(told().at(-1)).toMatchObject({ phase: 'finished' })
  await edit(a, ({ workspaces }) => void workspaces.p1!.characters.pop())
  await a.flush('p1')
  expect(told().at(-1)).toMatchObject({ importStage: 'completed', total: 1, failed: 0 })
})

it('a teammate gets what was found in the chosen reference works, and the author’s library gets no copy of it', async () => {
  const document = (id: string, projectId: string, referenceWorkId = 'book') =>
    aKnowledgeDocument({ id, projectId, title: id, sourceType: 'reference-beat-unit', metadata: { referenceWorkId } })
  const library = {
    projects: [aProject({ selectedReferenceWorkIds: ['book'] }), aProject({ id: 'p2' })],
    referenceWorks: [{ id: 'book', title: '灯船' }, { id: 'other' }],
    knowledgeDocuments: [document('plot', ''), document('style', 'p2'), document('unused', '', 'other')],
  }
  const { a, b, cloudProjectId } = await openOnTwoMachines('team', aPayload({ chapters: [aChapter()] }, library))
  const titles = async ({ load }: Machine, workId = 'book') => {
    const { referenceWorks, knowledgeDocuments } = await load()
    return documentsByWork(referenceWorks, knowledgeDocuments)
      .get(workId)
      ?.map(({ title }) => title)
      .sort()
  }
  expect(await titles(b)).toEqual(['plot', 'style'])
  await pullCloudChangesForBoundProject(a, cloudProjectId, { sinceRevision: 0, cursor: '' })
  expect(await titles(a)).toEqual(['plot', 'style'])
})

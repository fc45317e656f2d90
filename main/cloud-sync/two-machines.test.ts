// What one studio has written outlives whatever the other one does at the same time.
import { cpSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { startLocalCloud } from '@local-cloud/start'
import { temporaryDirectory } from '@main/support/testing'
import { listOutdated } from '@main/workspace/outdated'
import { aMutation, editChapter } from '@main/workspace/testing'
import { syncOutlineItemsToChapters } from '@shared/chapters/outline-sync'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { normalizePropItems } from '@shared/props/normalize'
import { newSceneLocation } from '@shared/scenes/editing'
import {
  aChapter,
  aCharacter,
  anOutlineItem,
  aParallelDocument,
  aPayload,
  aProject,
  aVersion,
} from '@shared/testing/builders'
import { textFingerprint } from '@shared/text/fingerprint'
import { nowIso } from '@shared/values'
import { EMPTIED_PREFIX } from '@shared/workspace/picture-prefixes'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, it, onTestFinished, vi } from 'vitest'
import { readWorkspaceCloudSyncLogs } from './state/logs'
import { aTie, edit, type Machine, openOnTwoMachines, retrySync, startSharedCloud } from './testing'

const aDrama = () =>
  aPayload({
    characters: [aCharacter({ id: 'hero' }), aCharacter({ id: 'rival', name: '苏然' })],
    chapters: [
      aChapter({ id: 'c1', title: '第1章', content: '<p>一</p>' }),
      aChapter({ id: 'c2', title: '第2章', content: '<p>二</p>' }),
    ],
  })

const cast = (page: WorkspacePayload) => page.workspaces.p1!.characters
const setPaused = ({ channels }: Machine, isPaused: boolean) =>
  channels.invoke(isPaused ? 'pauseWorkspaceCloudSync' : 'resumeWorkspaceCloudSync', { projectId: 'p1' })
async function publish({ channels }: Machine) {
  const request = { projectId: 'p1' }
  const plan = await channels.invoke('previewCanonicalChapterPublication', request)
  const expectedPlanHash = plan.success ? plan.result.planHash : ''
  return channels.invoke('publishCanonicalChapters', { ...request, expectedPlanHash })
}
const logOf = ({ db }: Machine) => readWorkspaceCloudSyncLogs(db, 'p1').flatMap(({ error }) => error || [])
const notices = ({ channels }: Machine) => channels.events('onWorkspacePatch').flatMap(({ notice }) => notice ?? [])

it.each([
  ['during a pause', true],
  ['at the same moment', false],
])('what was written %s is joined with what a teammate has added', async (_, isPaused) => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  if (isPaused) await setPaused(a, true)
  await edit(a, (page) => (cast(page)[0]!.description = '甲的简介'))
  await edit(b, (page) => (cast(page)[0]!.tags = [{ label: '冷静' }]))
  await (isPaused ? retrySync(b) : Promise.all([retrySync(a), retrySync(b)]))
  if (isPaused) await setPaused(a, false)
  for (const machine of [a, b, a]) await retrySync(machine)
  for (const machine of [a, b])
    expect(cast(await machine.stored())[0]).toMatchObject({ description: '甲的简介', tags: [{ label: '冷静' }] })
  expect(logOf(a)).toEqual([])
})

it.each(['the answer waits', 'the answer is lost'])(
  'a first upload undoes nothing of its author while %s',
  async (how) => {
    const { cloud, addMachine } = await startSharedCloud()
    const a = await addMachine('甲', aDrama())
    const path = '/api/desktop/workspace-sync/projects/import-local'
    const isLost = how === 'the answer is lost'
    const fault = cloud.fault({ path, ...(isLost ? { close: 'before-answer' } : { stall: 'headers' }) })
    const request = { projectId: 'p1', userConfirmed: true, ownerType: 'team' } as const
    const joining = a.channels.invoke('importLocalCloudProject', request)
    await cloud.waitForRequest(path)
    if (isLost) {
      expect(await joining).toMatchObject({ success: false })
      expect(a.channels.events('onWorkspaceCloudSyncStatus').at(-1)).toMatchObject({ importStage: 'failed' })
    }
    await edit(a, (page) => {
      cast(page)[0]!.description = '新的简介'
      cast(page).splice(1, 1)
      editChapter(page, 'c1', { content: '<p>一，续</p>' })
    })
    fault.release()
    const answer = isLost ? await a.channels.invoke('importLocalCloudProject', request) : await joining
    expect(answer).toMatchObject({ success: true, result: { chapterVerification: { verified: true } } })
    expect(await retrySync(a)).toMatchObject({ conflicts: 0, errors: [], state: { conflictCount: 0 } })
    const { characters, chapters } = (await a.stored()).workspaces.p1!
    expect(characters).toMatchObject([{ id: 'hero', description: '新的简介' }])
    expect(chapters[0]).toMatchObject({ content: '<p>一，续</p>' })
    expect(logOf(a)).toEqual([])
  },
)

it('a published text takes the place of another one only where a version of that is kept', async () => {
  const { a, b, addMachine, cloudProjectId } = await openOnTwoMachines('team', aDrama())
  await edit(a, (page) => {
    editChapter(page, 'c1', { content: '<p>甲一</p>', humanizedContent: '甲改过的一' })
    editChapter(page, 'c2', { content: '<p>甲二</p>' })
  })
  await publish(a)
  await edit(b, (page) => {
    editChapter(page, 'c1', { content: '<p>乙一</p>', humanizedContent: '另一份' })
    page.workspaces.p1!.chapters.pop()
  })
  expect(await publish(b)).toMatchObject({ success: true, result: { publishedCount: 1, deletedCount: 1 } })
  await retrySync(a)
  const { chapters, chapterVersions } = (await a.stored()).workspaces.p1!
  // What was published from here can come back alone; the cloud can only take back the whole work.
  expect(chapters).toMatchObject([{ content: '<p>乙一</p>' }, { content: '<p>甲二</p>', title: '第2章（冲突副本）' }])
  expect(chapterVersions.map(({ title, content }) => title + content).sort()).toEqual([
    '第1章<p>甲一</p>',
    '第1章（去 AI 版）<p>甲改过的一</p>',
  ])
  expect(notices(a).join().split('\n')).toEqual([
    '“第1章”“第1章（去 AI 版）”的团队版已由乙换成另一份；原来的那一份在“历史版本”里',
    '“第2章”已由乙从团队云删除；本机的正文作为“冲突副本”留在章节列表里',
  ])
  expect(await publish(a)).toMatchObject({ result: { publishedCount: 0 } })
  await retrySync(b)
  expect((await b.stored()).workspaces.p1!.chapters).toHaveLength(1)
  // What belongs to the deleted chapter is nothing that a newcomer would miss.
  const newcomer = await addMachine('丙')
  expect(
    await newcomer.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' }),
  ).toMatchObject({ success: true, result: { skippedEntities: [] } })
})

it('a de-AI text that is older than its chapter is so for everybody', async () => {
  const { a, b, addMachine, cloudProjectId } = await openOnTwoMachines('team', aDrama())
  await edit(a, (page) => editChapter(page, 'c1', { humanizedContent: '甲改过的一' }))
  await edit(a, (page) => editChapter(page, 'c1', { content: '<p>甲后来重写的一</p>' }))
  await publish(a)
  await retrySync(b)
  const newcomer = await addMachine('丙')
  await newcomer.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  const older = ({ db }: Machine) => listOutdated(db, 'p1').humanized
  expect([a, b, newcomer].map(older)).toEqual([['c1'], ['c1'], ['c1']])
  await edit(b, (page) => editChapter(page, 'c1', { humanizedContent: '乙改过的一' }))
  expect(await publish(b)).toMatchObject({ result: { publishedCount: 1 } })
  await retrySync(a)
  expect([a, b].map(older)).toEqual([[], []])
})

it('a de-AI text is of what its maker had before him while the chapter was rewritten elsewhere', async () => {
  const { a, b } = await openOnTwoMachines('personal', aDrama())
  await edit(a, (page) => {
    editChapter(page, 'c1', { content: '<p>重写的一</p>' })
    editChapter(page, 'c2', { content: '<p>重写的二</p>' })
  })
  await edit(b, (page) => {
    editChapter(page, 'c1', { humanizedContent: '改过的一' })
    editChapter(page, 'c2', { content: '<p>另一份二</p>', humanizedContent: '另一份，改过的二' })
  })
  for (const machine of [b, a, b]) await retrySync(machine)
  for (const { db } of [a, b]) expect(listOutdated(db, 'p1').humanized).toEqual(['c1'])
})

it('a team reads the reference works that came with the project, and none that its author chooses later', async () => {
  const [known, later] = ['known', 'later'].map((id) => ({ id, title: id }))
  const projects = [aProject({ selectedReferenceWorkIds: ['known'] })]
  const { a, b } = await openOnTwoMachines('team', aPayload({}, { projects, referenceWorks: [known!] }))
  await edit(a, (page) => {
    page.referenceWorks.push({ ...page.referenceWorks[0]!, ...later! })
    page.projects[0]!.selectedReferenceWorkIds.push('later')
  })
  for (const id of ['known', 'later']) await a.store.referenceTexts.write(id, id)
  await retrySync(a)
  await retrySync(b)
  expect(await b.store.referenceTexts.read('known')).toBe('known')
  await expect(b.store.referenceTexts.read('later')).rejects.toThrow('ENOENT')
})

it('a chapter that was kept as a copy has its title again once the team has it back', async () => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  await edit(b, (page) => void page.workspaces.p1!.chapters.pop())
  await publish(b)
  await retrySync(a)
  await b.channels.invoke('restoreWorkspaceCloudProjectHistory', { projectId: 'p1', historyId: '1' })
  await retrySync(a)
  expect((await a.stored()).workspaces.p1!.chapters).toMatchObject([{}, { title: '第2章', content: '<p>二</p>' }])
  expect(await publish(a)).toMatchObject({ result: { publishedCount: 0 } })
})

it('whoever goes on at a new computer hears when a teammate replaces what he has published from another', async () => {
  const { b, addMachine, cloudProjectId } = await openOnTwoMachines('team', aDrama())
  const [own, newcomer] = [await addMachine('甲'), await addMachine('丙')]
  for (const { channels } of [own, newcomer])
    await channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  await edit(b, (page) => editChapter(page, 'c1', { content: '<p>乙一</p>' }))
  await publish(b)
  for (const machine of [own, newcomer]) await retrySync(machine)
  expect([own, newcomer].map(notices)).toEqual([['“第1章”的团队版已由乙换成另一份；原来的那一份在“历史版本”里'], []])
  expect((await own.stored()).workspaces.p1!.chapterVersions).toMatchObject([{ content: '<p>一</p>' }])
})

it('an author hears nothing of what he has replaced and deleted himself at another machine', async () => {
  const { a, b, addMachine, cloudProjectId } = await openOnTwoMachines('team', aDrama())
  const laptop = await addMachine('甲')
  await laptop.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  await edit(laptop, (page) => {
    editChapter(page, 'c1', { content: '<p>重写</p>' })
    page.workspaces.p1!.chapters.pop()
  })
  await publish(laptop)
  // What a teammate has published meanwhile makes him no maker of the rest.
  await edit(b, (page) =>
    page.workspaces.p1!.chapters.push(aChapter({ id: 'c3', title: '第3章', content: '<p>乙三</p>' })),
  )
  await publish(b)
  await retrySync(a)
  expect((await a.stored()).workspaces.p1!.chapters).toMatchObject([{ content: '<p>重写</p>' }, { id: 'c3' }])
  expect(notices(a)).toEqual(['“第2章”已从团队云删除，可以从“云端历史版本”找回'])
})

it.each<[string, number, (page: WorkspacePayload) => void]>([
  ['deleted', 1, (page) => void page.workspaces.p1!.chapters.pop()],
  ['rewritten', 2, (page) => editChapter(page, 'c2', { content: '<p>乙二</p>' })],
])('whoever has %s a chapter that the team went on with hears that he has to decide', async (_, left, change) => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  await edit(b, change)
  await edit(a, (page) => editChapter(page, 'c2', { content: '<p>甲二</p>' }))
  await publish(a)
  expect(await retrySync(b)).toMatchObject({ state: { conflictCount: 1 } })
  expect((await b.stored()).workspaces.p1!.chapters).toHaveLength(left)
  expect(notices(b)).toEqual([expect.stringMatching('“第2章”在本机和团队版里都有改动；')])
})

it('a copy of a chapter that the team has deleted is asked about once, and stays here until it is published', async () => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  await edit(b, (page) => editChapter(page, 'c2', { content: '<p>乙二</p>' }))
  await edit(a, (page) => void page.workspaces.p1!.chapters.pop())
  await publish(a)
  await retrySync(b)
  expect(notices(b)).toEqual([expect.stringMatching('“第2章”已由队友从团队云删除，而本机改过')])
  const conflicts = await b.channels.invoke('getWorkspaceCloudConflicts', { projectId: 'p1' })
  const conflictId = (conflicts.success && conflicts.result[0]?.id) || ''
  await b.channels.invoke('resolveWorkspaceCloudConflict', { conflictId, resolution: 'copy' })
  await edit(b, (page) => {
    page.workspaces.p1!.chapters[1]!.assetAssociationOverrides.excludedCharacterIds = ['hero']
  })
  b.db.prepare("UPDATE cloud_sync_projects SET cloud_revision = 0, last_pulled_cursor = ''").run()
  expect(await retrySync(b)).toMatchObject({ pushed: 0, conflicts: 0, errors: [], state: { conflictCount: 0 } })
  expect(await publish(b)).toMatchObject({ success: true, result: { publishedCount: 0, verified: true } })
  // Its title says that it is a copy, until the author makes it a chapter again.
  await edit(b, (page) => editChapter(page, 'c2', { title: '第2章' }))
  expect(await publish(b)).toMatchObject({ success: true, result: { publishedCount: 1, verified: true } })
  for (const machine of [b, a]) await retrySync(machine)
  expect((await a.stored()).workspaces.p1!.chapters[1]).toMatchObject({
    id: 'c2',
    content: '<p>乙二</p>',
    assetAssociationOverrides: { excludedCharacterIds: ['hero'] },
  })
})

it('a chapter that the team has renamed keeps what somebody is writing in it, without a question', async () => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  const long = `<p>${'雨夜行船。'.repeat(500)}</p>`
  await edit(a, (page) => editChapter(page, 'c1', { content: long }))
  await publish(a)
  await retrySync(b)
  await edit(b, (page) => editChapter(page, 'c1', { content: `${long}<p>乙</p>` }))
  await edit(a, (page) => editChapter(page, 'c1', { title: '第1章：雨夜' }))
  await publish(a)
  expect(await retrySync(b)).toMatchObject({ pushed: 0, state: { conflictCount: 0 } })
  const expected = { title: '第1章：雨夜', content: `${long}<p>乙</p>` }
  expect((await b.stored()).workspaces.p1!.chapters[0]).toMatchObject(expected)
  await publish(b)
  await retrySync(a)
  expect((await a.stored()).workspaces.p1!.chapters[0]).toMatchObject(expected)

  await edit(b, (page) => editChapter(page, 'c1', { content: '<p>乙二</p>' }))
  await edit(a, (page) => editChapter(page, 'c1', { title: '第1章：夜雨', content: '<p>甲二</p>' }))
  await publish(a)
  expect(await retrySync(b)).toMatchObject({ state: { conflictCount: 1 } })
})

it('a text that the team publishes comes without a question to whoever has only summed up the chapter', async () => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  await edit(b, (page) => editChapter(page, 'c1', { summary: '乙的概要', status: 'review' }))
  await edit(a, (page) => editChapter(page, 'c1', { content: '<p>甲改写的</p>' }))
  await publish(a)
  expect(await retrySync(b)).toMatchObject({ pushed: 0, state: { conflictCount: 0 } })
  const expected = { content: '<p>甲改写的</p>', summary: '乙的概要', status: 'review' }
  const { chapters, chapterVersions } = (await b.stored()).workspaces.p1!
  expect(chapters[0]).toMatchObject(expected)
  expect(chapterVersions.map(({ content }) => content)).toEqual(['<p>一</p>'])
  await publish(b)
  await retrySync(a)
  expect((await a.stored()).workspaces.p1!.chapters[0]).toMatchObject(expected)
})

it('an author who has changed one chapter on two machines is told where the other text is', async () => {
  const { a, b } = await openOnTwoMachines('personal', aDrama())
  await setPaused(b, true)
  await edit(b, (page) => editChapter(page, 'c1', { content: '<p>路上写的</p>' }))
  await edit(a, (page) => editChapter(page, 'c1', { content: '<p>家里写的</p>' }))
  await retrySync(a)
  await setPaused(b, false)
  await retrySync(b)
  const { chapters, chapterVersions } = (await b.stored()).workspaces.p1!
  expect([chapters[0], ...chapterVersions].map((text) => text?.content)).toEqual(['<p>家里写的</p>', '<p>路上写的</p>'])
  expect(notices(b)).toEqual(['“第1章”的正文在别处也改过，已采用云端的版本；本机原来的正文在“历史版本”里'])
})

it('what the team publishes of its episodes is not undone by the outline that stays on another machine', async () => {
  const outlineItems = ['1', '2', '3'].map((id) =>
    anOutlineItem({ id, title: `第${id}集：旧`, summary: '旧', wordTarget: '1000' }),
  )
  const chapters = outlineItems.map(({ id, title, summary, wordTarget }) =>
    aChapter({ id, outlineItemId: id, title, summary, wordTarget, content: id === '1' ? '<p>一</p>' : '' }),
  )
  const drama = aPayload({ chapters, outlineItems }, { projects: [aProject({ projectKind: 'short-drama' })] })
  const { a, b } = await openOnTwoMachines('team', drama)
  const planned = { title: '第2集：新', summary: '新', wordTarget: '1500' }
  await edit(a, (page) => {
    editChapter(page, '1', { ...planned, title: '第1集：新' })
    editChapter(page, '2', planned)
    page.workspaces.p1!.chapters.pop()
  })
  await publish(a)
  expect(await retrySync(b)).toMatchObject({ pushed: 0, errors: [] })
  const items = (await b.stored()).workspaces.p1!.outlineItems
  expect(items).toHaveLength(2)
  expect(items).toMatchObject([{ ...planned, title: '第1集：新' }, planned])
  const shown = b.channels.events('onWorkspacePatch').flatMap(({ changes }) => changes)
  for (const change of [
    { op: 'upsert', entityId: '2' },
    { op: 'delete', entityId: '3' },
  ])
    expect(shown).toContainEqual(expect.objectContaining({ entityType: 'outline_item', ...change }))
  expect(logOf(b)).toContainEqual(expect.stringMatching('“第3集：旧”已从团队云删除，它的集纲随之删除'))
})

it('an episode that was deleted but stays planned comes back once, though each machine makes a blank one', async () => {
  const item = anOutlineItem({ id: 'i1', title: '第1集：雾', summary: '雾起' })
  const episode = aChapter({ id: 'c1', outlineItemId: 'i1', title: item.title, summary: '雾起', content: '<p>雾</p>' })
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { a, b } = await openOnTwoMachines(
    'personal',
    aPayload({ chapters: [episode], outlineItems: [item] }, { projects }),
  )
  await edit(a, (page) => (page.workspaces.p1!.chapters = []))
  for (const machine of [a, b]) await retrySync(machine)
  for (const machine of [b, a]) {
    await edit(machine, ({ workspaces }) => {
      const context = { projectKind: 'short-drama', storedCharacterCount: () => 0 } as const
      workspaces.p1 = syncOutlineItemsToChapters(workspaces.p1!, workspaces.p1!.outlineItems, context)
    })
    await retrySync(machine)
  }
  await retrySync(b)
  const [ofA, ofB] = await Promise.all([a, b].map(async ({ stored }) => (await stored()).workspaces.p1!.chapters))
  expect(ofA).toMatchObject([{ title: item.title, content: '' }])
  expect(ofB).toEqual(ofA)
})

it.each([
  ['the chapter as it was', {}],
  ['a chapter that was summed up here', { summary: '甲的概要' }],
])(
  'a text that was published into %s while somebody was typing is not overwritten without a question',
  async (_, own) => {
    const { a, b } = await openOnTwoMachines('team', aDrama())
    await edit(a, (page) => editChapter(page, 'c1', own))
    await edit(b, (page) => editChapter(page, 'c1', { content: '<p>乙发布的</p>' }))
    await publish(b)
    await retrySync(a)
    const typed = { ...aMutation('c1', { content: '<p>一，甲正在写</p>' }), replaces: textFingerprint('<p>一</p>') }
    await a.channels.invoke('mutateWorkspaceBatch', { mutations: [typed] })
    const conflicts = await a.channels.invoke('getWorkspaceCloudConflicts', { projectId: 'p1' })
    const [conflict, ...others] = (conflicts.success && conflicts.result) || []
    expect(others).toEqual([])
    const request = { conflictId: conflict?.id ?? '', resolution: 'copy' } as const
    expect(await a.channels.invoke('resolveWorkspaceCloudConflict', request)).toMatchObject({ success: true })
    expect((await a.stored()).workspaces.p1!.chapters[0]).toMatchObject({ content: '<p>乙发布的</p>' })
    expect(await retrySync(a)).toMatchObject({ pushed: 0, conflicts: 0, state: { conflictCount: 0 } })
  },
)

it.each<[CloudOwnerType, 'deletion' | 'text']>([
  ['team', 'deletion'],
  ['team', 'text'],
  ['personal', 'deletion'],
  ['personal', 'text'],
])(
  'a %s card that one deletes while another writes in it stays with its relations, also when the %s comes first',
  async (ownerType, first) => {
    const drama = aDrama()
    drama.workspaces.p1!.characterRelationships.push(aTie('hero', 'rival'))
    const { a, b } = await openOnTwoMachines(ownerType, drama)
    if (first === 'text') await setPaused(a, true)
    await edit(a, (page) => {
      cast(page).pop()
      page.workspaces.p1!.characterRelationships = []
    })
    await edit(b, (page) => (cast(page)[1]!.description = '乙写的'))
    await retrySync(first === 'deletion' ? a : b)
    if (first === 'text') await setPaused(a, false)
    for (const machine of [b, a, b]) await retrySync(machine)
    for (const machine of [a, b]) {
      const { characters, characterRelationships } = (await machine.stored()).workspaces.p1!
      expect(characters[1]).toMatchObject({ name: '苏然', description: '乙写的' })
      expect(characterRelationships).toHaveLength(1)
    }
    expect(notices(b)).toEqual(first === 'deletion' ? [expect.stringMatching('“苏然”已在别处删除；')] : [])
    expect(notices(a)).toEqual([expect.stringMatching('“苏然”曾被删除，')])
  },
)

it('a chapter that one deletes while another writes on in it comes back with its versions and documents', async () => {
  const drama = aDrama()
  const own = { chapterId: 'c2' }
  Object.assign(drama.workspaces.p1!, {
    chapterVersions: [aVersion(own)],
    chapterParallelDocuments: [aParallelDocument(own)],
  })
  const { a, b } = await openOnTwoMachines('personal', drama)
  await setPaused(a, true)
  await edit(a, ({ workspaces: { p1 } }) => {
    p1!.chapters.pop()
    p1!.chapterParallelDocuments = []
  })
  await edit(b, (page) => editChapter(page, 'c2', { content: '<p>二，续</p>' }))
  await retrySync(b)
  await setPaused(a, false)
  for (const machine of [a, b, a]) await retrySync(machine)
  for (const machine of [a, b])
    expect((await machine.stored()).workspaces.p1).toMatchObject({
      chapters: [{ id: 'c1' }, { id: 'c2', content: '<p>二，续</p>' }],
      chapterVersions: [own],
      chapterParallelDocuments: [own],
    })
})

it('an episode for which clips were made here is not taken away by a teammate’s deletion', async () => {
  const drama = aDrama()
  drama.workspaces.p1!.chapters.push(aChapter({ id: 'c3', title: '第3章', content: '<p>三</p>' }))
  const { a, b } = await openOnTwoMachines('team', drama)
  b.store.steps.add('canvas', { readWorkedChapters: async () => ['c2'] })
  await edit(a, (page) => void page.workspaces.p1!.chapters.splice(1))
  await publish(a)
  expect(await retrySync(b)).toMatchObject({ state: { conflictCount: 1 } })
  expect((await b.stored()).workspaces.p1!.chapters).toMatchObject([{ id: 'c1' }, { id: 'c2' }])
})

it('a card that names a file outside the work holds back nothing but itself', async () => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  await edit(a, (page) => {
    cast(page)[0]!.characterImages = ['assets/projects/../../x.png']
    cast(page)[1]!.description = '甲写的'
  })
  const warning = expect.stringMatching('“林晚”的修改还没有同步')
  expect(await retrySync(a)).toMatchObject({ errors: [], warnings: [{ warning }] })
  await retrySync(b)
  expect(cast(await b.stored())).toMatchObject([{ characterImages: [] }, { description: '甲写的' }])
})

it('two new chapters that are uploaded at one moment stand in one order', async () => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  const upload = async (machine: Machine, chapterId: string) => {
    const chapter = aChapter({ id: chapterId, title: chapterId, content: `<p>${chapterId}</p>` })
    await edit(machine, (page) => void page.workspaces.p1!.chapters.push(chapter))
    return machine.channels.invoke('syncCanonicalChapterNow', { projectId: 'p1', chapterId })
  }
  await Promise.all([upload(a, 'ca'), upload(b, 'cb')])
  for (const machine of [a, b, a, b]) await retrySync(machine)
  const [orderOnA, orderOnB] = await Promise.all(
    [a, b].map(async (machine) => (await machine.stored()).workspaces.p1!.chapters.map(({ id }) => id)),
  )
  expect(orderOnA).toHaveLength(4)
  expect(orderOnB).toEqual(orderOnA)
})

it('a chapter that an older archive does not have comes back from the team', async () => {
  const { a } = await openOnTwoMachines('team', aDrama())
  await a.store.rewriteProject('p1', ({ workspace, ...held }) => ({
    ...held,
    workspace: { ...workspace, chapters: workspace.chapters.filter(({ id }) => id !== 'c2') },
  }))
  await a.store.steps.afterOverwrite('p1', ['c2'])
  await retrySync(a)
  expect((await a.stored()).workspaces.p1!.chapters.map(({ content }) => content)).toEqual(['<p>一</p>', '<p>二</p>'])
})

it.each(['the whole book', 'one new chapter'])(
  'after a lost answer to %s nobody is in conflict with himself',
  async (what) => {
    const { cloud, a, b, cloudProjectId } = await openOnTwoMachines('team', aDrama())
    const id = what === 'one new chapter' ? 'c3' : 'c1'
    await edit(a, (page) => {
      if (id === 'c3') page.workspaces.p1!.chapters.push(aChapter({ id, title: '第3章' }))
      editChapter(page, id, { content: '<p>发布的</p>' })
    })
    await a.flush('p1')
    const path = `/api/desktop/workspace-sync/projects/${cloudProjectId}/patch`
    const fault = cloud.fault({ path, close: 'before-answer', times: Infinity })
    if (id === 'c1') expect(await publish(a)).toMatchObject({ success: false })
    else {
      const answer = await a.channels.invoke('syncCanonicalChapterNow', { projectId: 'p1', chapterId: id })
      expect(answer).toMatchObject({ result: { state: 'error' } })
    }
    fault.release()
    await edit(a, (page) => editChapter(page, id, { content: '<p>发布的，再写</p>' }))
    expect(await retrySync(a)).toMatchObject({ conflicts: 0, state: { conflictCount: 0 } })
    await retrySync(b)
    const textOn = async (machine: Machine) =>
      (await machine.stored()).workspaces.p1!.chapters.find((chapter) => chapter.id === id)?.content
    expect([await textOn(a), await textOn(b)]).toEqual(['<p>发布的，再写</p>', '<p>发布的</p>'])
  },
)

it('a scene is still known by its earlier name after an older program has written it', async () => {
  const scene = newSceneLocation({ name: '悦来客栈', formerNames: ['客栈'] }, 'inn', 0)
  const { a, b } = await openOnTwoMachines('team', aPayload({ sceneLocations: [scene] }))
  const inn = (page: WorkspacePayload) => page.workspaces.p1!.sceneLocations[0]!
  await edit(b, (page) => {
    delete inn(page).formerNames
    inn(page).description = '临街'
  })
  for (const machine of [b, a, b, a]) await retrySync(machine)
  expect(inn(await a.stored())).toMatchObject({ description: '临街', formerNames: ['客栈'] })
  expect(await retrySync(a)).toMatchObject({ conflicts: 0, errors: [] })
})

it('a text over which a page has written without having seen it stands in the sync log, once', async () => {
  const { a } = await openOnTwoMachines('team', aDrama())
  const page = await a.load()
  cast(page)[0]!.description = '我的简介'
  page.__overwrittenTexts = [{ projectId: 'p1', name: '林晚', text: '队友的简介' }]
  // What the database refuses beside it goes into a file.
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => errors.mockRestore())
  page.projects.push(aProject({ id: 'p2' }))
  page.workspaces.p2 = structuredClone(page.workspaces.p1!)
  await a.channels.invoke('publishWorkspaceSync', page)
  await retrySync(a)
  expect(logOf(a)).toHaveLength(1)
  page.projects.pop()
  delete page.workspaces.p2
  await a.save(page)
  expect(logOf(a)).toEqual(['“林晚”在两处同时改过，已留下其中一份。未采用的内容：队友的简介'])
})

it('a text that a teammate has written stands in the sync log when the page saves before it hears of that, or never does', async () => {
  const { a, b } = await openOnTwoMachines('team', aDrama())
  const page = await a.load()
  await edit(b, (theirs) => {
    cast(theirs)[0]!.description = '队友的简介'
    cast(theirs)[1]!.description = '队友的另一个简介'
  })
  await retrySync(b)
  await retrySync(a)
  cast(page)[0]!.description = '我的简介'
  await a.save(page)
  expect(cast(await a.stored())).toMatchObject([{ description: '我的简介' }, { description: '队友的另一个简介' }])
  expect(logOf(a)).toEqual(['“林晚”在两处同时改过，已留下其中一份。未采用的内容：队友的简介'])
})

it('a picture prefix that was emptied on one machine does not come back from another', async () => {
  const { a, b } = await openOnTwoMachines('personal', aPayload({ characterUnifiedPrefix: '水墨' }))
  await edit(a, (page) => (page.workspaces.p1!.characterUnifiedPrefix = EMPTIED_PREFIX))
  for (const machine of [a, b]) await retrySync(machine)
  await edit(b, (page) => (page.projects[0]!.title = '改名'))
  for (const machine of [b, a]) await retrySync(machine)
  const { projects, workspaces } = await a.stored()
  expect([projects[0]!.title, workspaces.p1!.characterUnifiedPrefix.trim()]).toEqual(['改名', ''])
})

it('two readings of a book at the same time keep what each has found of the same card', async () => {
  const { a, b } = await openOnTwoMachines(
    'team',
    aPayload({ propItems: normalizePropItems([{ id: 'jade', name: '玉佩' }]) }),
  )
  const found = (title: string, alias: string) => (page: WorkspacePayload) =>
    Object.assign(page.workspaces.p1!.propItems[0]!, {
      ...{ aliases: [alias], chapterTitles: [title] },
      evidence: [{ chapterTitle: title, snippet: alias }],
    })
  await edit(a, found('第1章', '白玉'))
  await edit(b, found('第2章', '信物'))
  for (const machine of [a, b, a]) await retrySync(machine)
  for (const machine of [a, b]) {
    expect((await machine.stored()).workspaces.p1!.propItems).toMatchObject([
      { aliases: ['白玉', '信物'], chapterTitles: ['第1章', '第2章'], evidence: [{}, {}] },
    ])
    expect(logOf(machine)).toEqual([])
  }
})

it.each([
  ['team', 1],
  ['team', 9],
  ['personal', 1],
] as const)(
  'a %s cloud that comes back from a copy, and goes on for %i changes, takes nothing from others',
  async (ownerType, changes) => {
    const dataDir = temporaryDirectory()
    const copy = join(temporaryDirectory(), 'copy')
    const { cloud, a, b } = await openOnTwoMachines(ownerType, aDrama(), { dataDir })
    let { stop } = cloud
    onTestFinished(() => stop())
    async function replaceFolder(from: string, to: string) {
      await stop()
      rmSync(to, { recursive: true, force: true })
      cpSync(from, to, { recursive: true })
      stop = (await startLocalCloud({ dataDir })).stop
    }
    await replaceFolder(dataDir, copy)
    const describe = (machine: Machine, description: string, count?: number) =>
      edit(machine, (page) => {
        for (const card of cast(page).slice(0, count)) Object.assign(card, { description, updatedAt: nowIso() })
      })
    for (const text of ['一稿', '二稿', '三稿']) {
      await describe(b, text)
      await edit(b, (page) => editChapter(page, 'c1', { content: text }))
      await retrySync(b)
    }
    await edit(b, (page) => cast(page).push(aCharacter({ id: 'new', name: '新人' })))
    await retrySync(b)
    await replaceFolder(copy, dataDir)

    for (let change = 1; change <= changes; change++) {
      await describe(a, `恢复之后重写${change}`, 1)
      await retrySync(a)
    }
    await edit(b, (page) => (cast(page)[0]!.role = '女主'))
    for (const machine of [b, a, b]) await retrySync(machine)
    for (const machine of [a, b]) {
      const told = cast(await machine.stored()).map(({ name, role, description }) => `${name}${role}：${description}`)
      expect(told.sort()).toEqual(['新人：', `林晚女主：恢复之后重写${changes}`, '苏然：三稿'])
    }
    expect((await b.stored()).workspaces.p1!.chapters[0]!.content).toBe('三稿')
  },
)

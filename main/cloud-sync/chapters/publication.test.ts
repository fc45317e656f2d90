import { editChapter } from '@main/workspace/testing'
import { createOutlineVolume } from '@shared/outline/volumes'
import { aChapter, anOutlineItem, aPayload } from '@shared/testing/builders'
import { asList, asRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, it } from 'vitest'
import { edit, type Machine, openOnTwoMachines, retrySync } from '../testing'

const text = (id: string) => `<p>${id}</p>`
const aBook = (count: number) =>
  aPayload({
    chapters: Array.from({ length: count }, (_, index) =>
      aChapter({ id: `c${index}`, title: `第${index}章`, content: text(`c${index}`) }),
    ),
  })

async function openBook(count = 2, fields?: (payload: WorkspacePayload) => void) {
  const payload = aBook(count)
  payload.projects[0]!.projectKind = 'novel'
  fields?.(payload)
  const opened = await openOnTwoMachines('team', payload)
  const path = `/api/desktop/workspace-sync/projects/${opened.cloudProjectId}/patch`
  const patches = () => opened.cloud.requestsTo(path).map(({ body }) => asRecord(body))
  return { ...opened, path, patches }
}

const insert = (page: WorkspacePayload, id: string, index: number, content = text(id)) =>
  page.workspaces.p1!.chapters.splice(index, 0, aChapter({ id, title: id, content }))

async function preview({ channels }: Machine) {
  const answer = await channels.invoke('previewCanonicalChapterPublication', { projectId: 'p1' })
  if (!answer.success) throw new Error(answer.error)
  return answer.result
}
const publish = ({ channels }: Machine, expectedPlanHash: string) =>
  channels.invoke('publishCanonicalChapters', { projectId: 'p1', expectedPlanHash })
const confirmAndPublish = async (machine: Machine) => publish(machine, (await preview(machine)).planHash)
const upload = ({ channels }: Machine, chapterId: string) =>
  channels.invoke('syncCanonicalChapterNow', { projectId: 'p1', chapterId })

const notices = ({ channels }: Machine) => channels.events('onWorkspacePatch').flatMap(({ notice }) => notice ?? [])

const chaptersOf = async ({ stored }: Machine) =>
  (await stored()).workspaces.p1!.chapters.map(({ id, content }) => id + content)

it('a whole book goes in batches, and a teammate has it in the same order', async () => {
  const { a, b, patches } = await openBook(46)
  expect(await preview(b)).toMatchObject({ changes: [], orderChanged: false, unchangedCount: 46, canPublish: true })
  await edit(a, (page) => {
    for (let index = 0; index < 44; index++) editChapter(page, `c${index}`, { content: text(`新${index}`) })
    insert(page, 'new', 20)
  })
  const answer = await confirmAndPublish(a)
  expect(answer).toMatchObject({
    success: true,
    result: { publishedCount: 45, deletedCount: 0, verified: true, remainingChangeCount: 0, issues: [] },
  })
  expect(patches().map(({ changes }) => asList(changes).length)).toEqual([20, 20, 5])
  await retrySync(b)
  expect(await chaptersOf(b)).toEqual(await chaptersOf(a))
  expect((await preview(b)).changes).toEqual([])

  // An order alone travels too.
  await edit(b, ({ workspaces }) => workspaces.p1!.chapters.reverse())
  expect(await preview(b)).toMatchObject({ changes: [], orderChanged: true })
  expect(await confirmAndPublish(b)).toMatchObject({ result: { verified: true } })
  await retrySync(a)
  expect(await chaptersOf(a)).toEqual(await chaptersOf(b))
})

it('two who move chapters both keep their order, or hear what has given way', async () => {
  const { a, b } = await openBook(6)
  const move = (machine: Machine, ...moves: [id: string, place: number][]) =>
    edit(machine, ({ workspaces }) => {
      const { chapters } = workspaces.p1!
      for (const [moved, place] of moves) {
        const [chapter] = chapters.splice(
          chapters.findIndex(({ id }) => id === moved),
          1,
        )
        chapters.splice(place, 0, chapter!)
      }
    })
  const orderOf = async ({ stored }: Machine) =>
    (await stored()).workspaces.p1!.chapters.map(({ id }) => id.slice(1)).join('')
  await move(a, ['c2', 0])
  await move(b, ['c5', 4])
  await confirmAndPublish(b)
  await retrySync(a)
  expect([await orderOf(a), notices(a)]).toEqual(['201354', []])
  expect(await preview(a)).toMatchObject({ orderChanged: true })

  await move(a, ['c5', 0])
  await move(b, ['c5', 1])
  await confirmAndPublish(b)
  await retrySync(a)
  expect([await orderOf(a), notices(a)]).toEqual([
    '205134',
    ['“第5章”的位置在别处也调整过，已采用云端的顺序；其余调整不变'],
  ])
  await confirmAndPublish(a)
  await retrySync(b)
  expect(await orderOf(b)).toBe('205134')
})

it('the name of a volume goes with its chapters, and stays where somebody has named it himself', async () => {
  const { a, b, addMachine, cloudProjectId, patches } = await openBook()
  const volumesOf = async ({ stored }: Machine) => (await stored()).workspaces.p1!.outlineVolumes
  const titlesOf = async (machine: Machine) => (await volumesOf(machine)).slice(1).map(({ title }) => title)
  const name = (machine: Machine, title: string) =>
    edit(machine, (page) => {
      page.workspaces.p1!.outlineVolumes[1]!.title = title
    })
  await edit(a, (page) => {
    page.workspaces.p1!.outlineVolumes.push(createOutlineVolume({ id: 'v2', title: '雪夜', summary: '甲的卷纲' }))
    page.workspaces.p1!.chapters.push(aChapter({ id: 'c2', volumeId: 'v2', title: '第3章', content: text('c2') }))
  })
  await confirmAndPublish(a)
  await retrySync(b)
  expect(await titlesOf(b)).toEqual(['雪夜'])

  // A name alone is worth a publication. It changes nothing else of the outline.
  await edit(b, (page) => {
    page.workspaces.p1!.outlineVolumes[1]!.summary = '乙的卷纲'
  })
  await name(a, '雪夜归人')
  expect(await preview(a)).toMatchObject({ changes: [], volumesRenamed: true })
  expect(await confirmAndPublish(a)).toMatchObject({ result: { verified: true } })
  await retrySync(b)
  expect((await volumesOf(b))[1]).toMatchObject({ title: '雪夜归人', summary: '乙的卷纲' })
  expect((await volumesOf(a))[1]).toMatchObject({ title: '雪夜归人', summary: '甲的卷纲' })

  await name(b, '乙的叫法')
  await name(a, '风雪')
  await confirmAndPublish(a)
  await edit(b, (page) => editChapter(page, 'c0', { content: text('乙') }))
  expect(await confirmAndPublish(b)).toMatchObject({ result: { verified: true } })
  await retrySync(a)
  expect([await titlesOf(a), await titlesOf(b)]).toEqual([['风雪'], ['乙的叫法']])
  expect(notices(b)).toEqual(['“乙的叫法（团队版：风雪）”在两处都改过名；本机仍用自己的名字，队友看到的是团队版'])
  const sent = patches().flatMap(({ volumeTitles }) => volumeTitles ?? [])
  expect(sent).toEqual([{ v2: '雪夜' }, { v2: '雪夜归人' }, { v2: '风雪' }])

  const late = await addMachine('乙')
  await late.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  expect(await titlesOf(late)).toEqual(['风雪'])
  expect(await late.channels.invoke('readUnsharedWork', { projectId: 'p1' })).toMatchObject({ result: { others: 0 } })
  // What an earlier version has called it is nobody's name.
  await name(late, '未命名分卷 2')
  await name(a, '风雪夜')
  await confirmAndPublish(a)
  await retrySync(late)
  expect(await titlesOf(late)).toEqual(['风雪夜'])
})

it('a volume that was deleted while it was empty has its name again with the first chapter in it', async () => {
  const { a, b } = await openBook(2, ({ workspaces }) =>
    workspaces.p1!.outlineVolumes.push(createOutlineVolume({ id: 'v2', title: '潮落' })),
  )
  await edit(a, (page) => void page.workspaces.p1!.outlineVolumes.pop())
  await edit(b, ({ workspaces }) =>
    workspaces.p1!.chapters.push(aChapter({ id: 'c2', volumeId: 'v2', title: '第3章', content: text('c2') })),
  )
  await confirmAndPublish(b)
  await retrySync(a)
  expect((await a.stored()).workspaces.p1!.outlineVolumes).toMatchObject([{}, { id: 'v2', title: '潮落' }])
})

it('a volume that two have planned is one, and new ones stand in the same order everywhere', async () => {
  const { a, b } = await openBook()
  const plan = (machine: Machine, id: string, title: string) =>
    edit(machine, ({ workspaces }) => {
      const { outlineVolumes, outlineItems, chapters } = workspaces.p1!
      outlineVolumes.push(createOutlineVolume({ id, title, summary: id }))
      outlineItems.push(anOutlineItem({ id: `item-${id}`, volumeId: id, title: id }))
      chapters.push(aChapter({ id: `c-${id}`, volumeId: id, title: `${title}的一章`, content: text(id) }))
    })
  const shownBy = async ({ stored }: Machine) => {
    const { outlineVolumes, chapters } = (await stored()).workspaces.p1!
    return [outlineVolumes.slice(1).map(({ id }) => id), chapters.map(({ id, volumeId }) => [id, volumeId])]
  }
  await plan(b, 'b2', '第二卷：清算')
  await plan(b, 'b4', '分卷 4')
  await plan(a, 'a2', '第二卷：清算')
  await plan(a, 'a4', '分卷 4')
  await confirmAndPublish(a)
  await retrySync(b)
  const { outlineVolumes, outlineItems } = (await b.stored()).workspaces.p1!
  expect(outlineVolumes.slice(1)).toMatchObject([{ id: 'a2', summary: 'b2' }, { id: 'a4' }, { id: 'b4' }])
  expect(outlineItems).toMatchObject([{ volumeId: 'a2' }, { volumeId: 'b4' }])
  await plan(b, 'b5', '终')
  await confirmAndPublish(b)
  await retrySync(a)
  expect(await shownBy(a)).toEqual(await shownBy(b))
  expect((await shownBy(b))[0]).toEqual(['a2', 'a4', 'b4', 'b5'])
})

it('chapters that two put into volumes of their own lie where the team has them, without a question', async () => {
  const { a, b } = await openBook(3)
  const put = (machine: Machine, id: string, volumeId: string) =>
    edit(machine, (page) => {
      const { outlineVolumes } = page.workspaces.p1!
      if (!outlineVolumes.some((volume) => volume.id === volumeId))
        outlineVolumes.push(createOutlineVolume({ id: volumeId, title: `${volumeId}的卷` }))
      editChapter(page, id, { volumeId })
    })
  await put(b, 'c1', '乙')
  await put(a, 'c2', '甲')
  await confirmAndPublish(a)
  await retrySync(b)
  const { outlineVolumes } = (await b.stored()).workspaces.p1!
  expect(outlineVolumes.slice(1)).toMatchObject([{ id: '甲' }, { id: '乙' }])

  await put(b, 'c0', '乙')
  await edit(b, (page) => editChapter(page, 'c0', { content: text('乙写的') }))
  await put(a, 'c0', '甲')
  await confirmAndPublish(a)
  expect(await retrySync(b)).toMatchObject({ state: { conflictCount: 0 } })
  const { chapters } = (await b.stored()).workspaces.p1!
  expect(chapters.find(({ id }) => id === 'c0')).toMatchObject({ volumeId: '甲', content: text('乙写的') })
  expect(notices(b)).toEqual(['“第0章”的位置在别处也调整过，已采用云端的顺序；其余调整不变'])
})

it('publishes what was confirmed, or nothing', async () => {
  const { a, b, patches } = await openBook()
  const { planHash } = await preview(a)
  await edit(a, (page) => editChapter(page, 'c0', { content: text('改') }))
  const isChanged = { success: false, error: '确认后本机正文或团队云正文发生了变化，请重新查看发布差异后再确认' }
  expect(await publish(a, planHash)).toEqual(isChanged)
  const setText = a.db.prepare("UPDATE chapters SET content = ? WHERE id = 'c1'")
  setText.run('<p>&nbsp;</p>')
  expect(await confirmAndPublish(a)).toEqual({ success: false, error: '“第1章”正文为空，不能覆盖团队正式稿' })
  expect(patches()).toEqual([])

  // What a teammate has written meanwhile is taken over, not undone.
  setText.run(text('c1'))
  await edit(b, (page) => {
    editChapter(page, 'c1', { content: text('队友') })
    insert(page, 'c4', 2)
  })
  const before = await preview(a)
  expect(await confirmAndPublish(b)).toMatchObject({ success: true })
  expect(await publish(a, before.planHash)).toEqual(isChanged)
  expect((await preview(a)).changes).toMatchObject([{ chapterId: 'c0', action: 'update' }])
  await a.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  await expect(preview(a)).rejects.toThrow('该项目已暂停团队同步')
})

it('what a teammate publishes meanwhile is not written over', async () => {
  const { cloud, a, b, path } = await openBook(22)
  await edit(a, (page) => {
    for (let index = 0; index < 22; index++) editChapter(page, `c${index}`, { content: text('甲') })
  })
  await edit(b, (page) => editChapter(page, 'c21', { content: text('乙') }))
  const { planHash } = await preview(a)
  // The last chapter goes with the second batch.
  const firstBatch = cloud.fault({ path, stall: 'headers' })
  const publishing = publish(a, planHash)
  await cloud.waitForRequest(path)
  expect(await confirmAndPublish(b)).toMatchObject({ result: { publishedCount: 1 } })
  firstBatch.release()
  expect(await publishing).toMatchObject({
    success: true,
    result: {
      publishedCount: 21,
      verified: false,
      remainingChangeCount: 1,
      issues: [expect.stringContaining('云端复核后仍有 1 集'), expect.stringContaining('发布期间团队版发生更新')],
    },
  })
  const status = { projectId: 'p1', chapterId: 'c21' }
  expect(await a.channels.invoke('getCanonicalChapterSyncStatus', status)).toMatchObject({
    result: { state: 'conflict' },
  })
  expect((await chaptersOf(a)).at(-1)).toBe('c21<p>甲</p>')
  await retrySync(b)
  expect((await chaptersOf(b)).slice(-2)).toEqual(['c20<p>甲</p>', 'c21<p>乙</p>'])

  // Who publishes all the same has decided, and was told so.
  const { warnings } = await preview(a)
  expect(warnings).toEqual(['“第21章”与团队云正文存在版本冲突，发布后以本机为准'])
  expect(await confirmAndPublish(a)).toMatchObject({ result: { verified: true } })
  expect(await a.channels.invoke('listCanonicalChapterSyncStatuses', status)).toMatchObject({ result: [] })
})

it('a chapter that the cloud has never had costs one reading of the whole project', async () => {
  const { cloud, a, cloudProjectId } = await openBook()
  const changes = `/api/desktop/workspace-sync/projects/${cloudProjectId}/changes`
  const before = cloud.requestsTo(changes).length
  await edit(a, (page) => insert(page, 'new', 1, ''))
  for (let run = 0; run < 3; run++) await retrySync(a)
  const [first, ...later] = cloud.requestsTo(changes).slice(before)
  expect(first?.query.has('sinceRevision')).toBe(false)
  expect(new Set(later.map(({ query }) => query.get('sinceRevision')))).toEqual(new Set(['1']))
})

it('a copy of what the team has deleted stays here, and holds up nothing', async () => {
  const { a, b } = await openBook(3, ({ projects, workspaces }) => {
    projects[0]!.projectKind = 'short-drama'
    for (const [index, episode] of workspaces.p1!.chapters.entries()) episode.title = `第${index + 1}集：夜雨`
  })
  await edit(b, (page) => editChapter(page, 'c2', { content: text('乙') }))
  await edit(a, ({ workspaces }) => workspaces.p1!.chapters.pop())
  await confirmAndPublish(a)
  await retrySync(b)
  expect(await preview(b)).toMatchObject({ warnings: ['“第3集：夜雨”已由队友从团队云删除，发布后会重新加入'] })
  const conflicts = await b.channels.invoke('getWorkspaceCloudConflicts', { projectId: 'p1' })
  const [{ id: conflictId = '' } = {}] = conflicts.success ? conflicts.result : []
  await b.channels.invoke('resolveWorkspaceCloudConflict', { conflictId, resolution: 'copy' })

  // The team has written the third episode anew.
  await edit(b, (page) => {
    insert(page, 'new', 2)
    editChapter(page, 'new', { title: '第3集：新' })
  })
  expect(await preview(b)).toMatchObject({
    canPublish: true,
    changes: [{ chapterId: 'new', action: 'create' }],
    warnings: ['“第3集：夜雨（冲突副本）”只留在本机，去掉标题里的“（冲突副本）”后才会发布'],
  })
  expect(await confirmAndPublish(b)).toMatchObject({ result: { verified: true } })
  await retrySync(a)
  expect(await chaptersOf(a)).toEqual(['c0', 'c1', 'new'].map((id) => id + text(id)))
  expect(await chaptersOf(b)).toContain(`c2${text('乙')}`)
})

it('a lost answer costs nothing but another click', async () => {
  const { cloud, a, b, path, patches } = await openBook(25)
  await edit(a, (page) => {
    for (let index = 1; index < 25; index++) editChapter(page, `c${index}`, { content: text(`新${index}`) })
    page.workspaces.p1!.chapters.shift()
  })
  const { planHash } = await preview(a)
  // The first batch passes. Of the second nobody hears, though the cloud has taken it.
  cloud.fault({ path })
  const outage = cloud.fault({ path, close: 'before-answer', times: Number.POSITIVE_INFINITY })
  expect(await publish(a, planHash)).toMatchObject({
    error: expect.stringContaining('此前已确认新增/更新 20 集、清理 0 集；本批结果未知'),
  })
  outage.release()
  const sent = patches().length
  expect(await confirmAndPublish(a)).toMatchObject({ result: { verified: true, finalRemoteChapterCount: 24 } })
  expect(patches()).toHaveLength(sent)
  expect(await retrySync(a)).toMatchObject({ pulled: 0, pushed: 0, state: { status: 'synced' } })
  await retrySync(b)
  expect(await chaptersOf(b)).toEqual(await chaptersOf(a))
})

it('a new chapter goes by itself, to its place', async () => {
  const { a, b, patches } = await openBook()
  await edit(a, (page) => insert(page, 'new', 1))
  const [first, second] = await Promise.all([upload(a, 'new'), upload(a, 'new')])
  expect(first).toMatchObject({ success: true, result: { state: 'synced', cloudRevision: 2 } })
  expect(second).toMatchObject({ success: true, result: { state: 'syncing' } })
  expect(await upload(a, 'c0')).toMatchObject({ success: true, result: { state: 'synced' } })
  await retrySync(b)
  expect(await chaptersOf(b)).toEqual(['c0<p>c0</p>', 'new<p>new</p>', 'c1<p>c1</p>'])
  const chapters = patches().filter(({ writeScope }) => writeScope === 'canonical-chapter')
  expect(chapters).toHaveLength(1)
})

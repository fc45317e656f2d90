import { editChapter } from '@main/workspace/testing'
import { linkNewcomers } from '@shared/chapters/plan-links'
import { aChapter, anOutlineItem, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, type Machine, openOnTwoMachines, retrySync } from './testing'

async function publish({ channels }: Machine) {
  const request = { projectId: 'p1' }
  const plan = await channels.invoke('previewCanonicalChapterPublication', request)
  const expectedPlanHash = plan.success ? plan.result.planHash : ''
  return channels.invoke('publishCanonicalChapters', { ...request, expectedPlanHash })
}
const itemOf = async (machine: Machine, chapterId: string) =>
  (await machine.stored()).workspaces.p1!.chapters.find(({ id }) => id === chapterId)?.outlineItemId

it('a teammate who plans anew takes no chapter from another one’s plan', async () => {
  const ids = ['1', '2']
  const outlineItems = [...ids, '3'].map((id) => anOutlineItem({ id: `i${id}`, title: `第${id}章：计划` }))
  const chapters = ids.map((id) =>
    aChapter({ id, outlineItemId: `i${id}`, title: `正文${id}`, content: `<p>${id}</p>` }),
  )
  const projects = [aProject({ projectKind: 'novel' })]
  const { a, b } = await openOnTwoMachines('team', aPayload({ chapters, outlineItems }, { projects }))
  await edit(a, (page) => {
    page.workspaces.p1!.outlineItems[1] = anOutlineItem({ id: 'new', title: '第2章：新计划' })
    editChapter(page, '2', { outlineItemId: 'new', content: '<p>二，改过</p>' })
  })
  await publish(a)
  await retrySync(b)
  expect([await itemOf(a, '2'), await itemOf(b, '2')]).toEqual(['new', 'i2'])

  await edit(b, (page) => editChapter(page, '1', { outlineItemId: 'i3' }))
  const plan = await b.channels.invoke('previewCanonicalChapterPublication', { projectId: 'p1' })
  expect(plan).toMatchObject({ success: true, result: { changes: [] } })
  await edit(b, (page) => editChapter(page, '2', { content: '<p>二，又改过</p>' }))
  await publish(b)
  await retrySync(a)
  expect([await itemOf(a, '2'), await itemOf(b, '2')]).toEqual(['new', 'i2'])

  // Who decides for his own text sends it as it lies here, and older studios always do.
  await edit(a, (page) => editChapter(page, '1', { content: '<p>甲</p>' }))
  await publish(a)
  await edit(b, (page) => editChapter(page, '1', { content: '<p>乙</p>' }))
  await retrySync(b)
  const conflicts = await b.channels.invoke('getWorkspaceCloudConflicts', { projectId: 'p1' })
  const conflictId = (conflicts.success && conflicts.result[0]?.id) || ''
  await b.channels.invoke('resolveWorkspaceCloudConflict', { conflictId, resolution: 'local' })
  await retrySync(a)
  expect((await a.stored()).workspaces.p1!.chapters[0]).toMatchObject({ content: '<p>乙</p>', outlineItemId: 'i1' })
})

it('a chapter that was only tied here goes with the teammate’s deletion, without a question', async () => {
  const ids = ['1', '2', '3']
  const outlineItems = ids.map((id) => anOutlineItem({ id: `i${id}`, title: `第${id}章：计划` }))
  const chapters = ids.map((id) => aChapter({ id, title: `第${id}章：正文`, content: `<p>${id}</p>` }))
  const projects = [aProject({ projectKind: 'novel' })]
  const { a, b } = await openOnTwoMachines('team', aPayload({ chapters, outlineItems }, { projects }))
  // As the repair of the database does.
  for (const { db } of [a, b])
    db.prepare("UPDATE chapters SET outline_item_id = 'i' || id WHERE project_id = 'p1'").run()
  await edit(a, (page) => void page.workspaces.p1!.chapters.splice(1, 1))
  await publish(a)
  expect(await retrySync(b)).toMatchObject({ state: { conflictCount: 0 } })
  const unshared = await b.channels.invoke('readUnsharedWork', { projectId: 'p1' })
  expect(unshared).toMatchObject({ result: { chapters: 0 } })
})

it('a chapter that a teammate adds finds its item in the plan that lies here, unless he had none for it', async () => {
  const outlineItems = ['1', '2', '3'].map((id) => anOutlineItem({ id: `i${id}`, title: `第${id}章：计划` }))
  const chapters = [aChapter({ id: '1', outlineItemId: 'i1', title: '第1章：正文', content: '<p>1</p>' })]
  const projects = [aProject({ projectKind: 'novel' })]
  const { a, b } = await openOnTwoMachines('team', aPayload({ chapters, outlineItems }, { projects }))
  const added = aChapter({ id: '2', outlineItemId: 'elsewhere', title: '第2章：正文', content: '<p>2</p>' })
  const own = aChapter({ id: '3', title: '第3章：夜宴', content: '<p>3</p>' })
  await edit(a, (page) => void page.workspaces.p1!.chapters.push(added, own))
  await publish(a)
  await retrySync(b)
  expect([await itemOf(b, '2'), await itemOf(b, '3')]).toEqual(['i2', ''])
  expect(await b.channels.invoke('readUnsharedWork', { projectId: 'p1' })).toMatchObject({ result: { chapters: 0 } })
})

it('what a co-author notes down under the number of a teammate’s chapter takes that only if it bears its name', async () => {
  const outlineItems = [anOutlineItem({ id: 'i1', title: '第1章：葬礼' })]
  const chapters = [aChapter({ id: '1', outlineItemId: 'i1', title: '第1章：葬礼', content: '<p>1</p>' })]
  const projects = [aProject({ projectKind: 'novel' })]
  const { a, b } = await openOnTwoMachines('team', aPayload({ chapters, outlineItems }, { projects }))
  const planned = aChapter({ id: '2', outlineItemId: 'elsewhere', title: '第2章：遗嘱', summary: '遗嘱是空白的。' })
  await edit(a, (page) => void page.workspaces.p1!.chapters.push(planned))
  for (const summary of ['遗嘱是空白的。', '律师烧了遗嘱。']) {
    await edit(a, (page) => editChapter(page, '2', { summary }))
    await publish(a)
    await retrySync(b)
    const book = (await b.stored()).workspaces.p1!
    const noted = (title: string) => {
      const outlineItems = [...book.outlineItems, anOutlineItem({ id: 'own', title })]
      const context = { projectKind: 'novel' as const, storedCharacterCount: () => 0 }
      return linkNewcomers({ ...book, outlineItems }, context, (id) => id === 'own', true).chapters[1]
    }
    expect(noted('第2章：旧伞')).toMatchObject({ outlineItemId: '', summary })
    expect(noted('第2章：遗嘱')).toMatchObject({ outlineItemId: 'own' })
  }
  const plan = await b.channels.invoke('previewCanonicalChapterPublication', { projectId: 'p1' })
  expect(plan).toMatchObject({ success: true, result: { changes: [] } })
})

it('an author’s own machines agree on which chapter tells which item', async () => {
  const outlineItems = ['夜宴', '验尸'].map((name, at) =>
    anOutlineItem({ id: `i${at}`, title: `第${at + 1}章：${name}` }),
  )
  const chapters = outlineItems.map(({ id, title }, at) =>
    aChapter({ id: `c${at}`, outlineItemId: id, title, content: `<p>${title}</p>` }),
  )
  const projects = [aProject({ projectKind: 'novel' })]
  const { a, b } = await openOnTwoMachines('personal', aPayload({ chapters, outlineItems }, { projects }))
  await edit(a, (page) => editChapter(page, 'c1', { outlineItemId: '' }))
  await edit(
    a,
    (page) => void page.workspaces.p1!.outlineItems.push(anOutlineItem({ id: 'new', title: '第2章：遗嘱' })),
  )
  await retrySync(a)
  await retrySync(b)
  expect([await itemOf(a, 'c1'), await itemOf(b, 'c1')]).toEqual(['', ''])
})

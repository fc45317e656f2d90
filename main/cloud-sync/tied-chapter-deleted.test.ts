// cp to $CLONE/main/cloud-sync/, then: npx vitest run main/cloud-sync/tied-chapter-deleted.test.ts
import { aChapter, anOutlineItem, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, openOnTwoMachines, retrySync } from './testing'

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
  const request = { projectId: 'p1' }
  const plan = await a.channels.invoke('previewCanonicalChapterPublication', request)
  const expectedPlanHash = plan.success ? plan.result.planHash : ''
  await a.channels.invoke('publishCanonicalChapters', { ...request, expectedPlanHash })
  expect(await retrySync(b)).toMatchObject({ state: { conflictCount: 0 } })
  const unshared = await b.channels.invoke('readUnsharedWork', request)
  expect(unshared).toMatchObject({ result: { chapters: 0 } })
})

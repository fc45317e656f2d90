import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { aChapter, aCharacter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { appendAiRun } from './ai-runs'
import { openSeededWorkspace } from './testing'

const aRun = (id: string, more = {}) => normalizeAiRun({ id, task: 'chapter-memo', projectId: 'p1', ...more })

it('keeps the last 200 runs of a project, whether or not a page has heard of them', async () => {
  const aiRuns = Array.from({ length: 200 }, (_, index) => aRun(`run-${index}`))
  const { store, load, save, stored } = await openSeededWorkspace(aPayload({ aiRuns }))
  const page = await load()
  const db = await store.ensureWorkspaceDb()
  const diagnostic = { stage: 'model-or-response', source: 'provider' }
  appendAiRun(db, 'p1', aRun('new'))
  appendAiRun(db, 'p1', aRun('run-5', { status: 'error', diagnostic }))
  appendAiRun(db, 'deleted', aRun('lost'))
  await save(page)

  const runs = (await stored()).workspaces.p1?.aiRuns
  expect(runs?.map(({ id }) => id)).toEqual([...aiRuns.slice(1).map(({ id }) => id), 'new'])
  expect(runs?.[4]).toMatchObject({ status: 'error', diagnostic })
})

it('tells of the runs and assets in books that a page does not hold, also of those that are not saved yet', async () => {
  const chapters = [aChapter({ title: '渡口' }), aChapter({ id: 'c2' })]
  const { load, channels } = await openSeededWorkspace(
    aPayload(
      {},
      {
        projects: [aProject(), aProject({ id: 'p2' })],
        workspaces: { p1: aWorkspace({ aiRuns: [aRun('held')] }), p2: aWorkspace({ chapters }) },
      },
    ),
  )
  const page = await load()
  const aiRuns = [aRun('new', { projectId: 'p2', chapterId: 'c1' })]
  const characters = [aCharacter({ id: 'hero' })]
  const p2 = { ...page.workspaces.p2!, aiRuns, characters }
  await channels.invoke('publishWorkspaceSync', { ...page, workspaces: { ...page.workspaces, p2 } })
  expect(await channels.invoke('listAiRuns', { heldProjectIds: ['p1'] })).toMatchObject({
    books: { p2: { aiRuns: [{ id: 'new' }], chapters: [{ id: 'c1', title: '渡口' }] } },
  })
  expect(await channels.invoke('listAssetIds', undefined)).toEqual({ success: true, ids: ['hero'] })
})

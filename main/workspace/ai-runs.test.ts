import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { aPayload } from '@shared/testing/builders'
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

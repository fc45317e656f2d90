import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'

/** Starts a stream in the page, and tells in which order its answer and its first event arrive there. */
const START_STREAM = `new Promise((resolve) => {
  const arrivals = []
  const note = (name) => arrivals.push(name) === 2 && resolve(arrivals)
  plotVane.onAiStreamEvent((event) => note(event.type))
  plotVane.startAiStream({ task: 'no-such-task', settings: {}, context: { projectId: 'p1' } }).then(() => note('answer'))
})`

test('a page reaches the model, holds the id of a stream before its events, and keeps the run over a hard stop', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  expect(await studio.call('testAiConnection', {})).toMatchObject({ success: true })
  expect(await studio.page.evaluate(START_STREAM)).toEqual(['answer', 'error'])
  await studio.killHost()
  expect(studio.query('SELECT project_id, task, status FROM ai_runs')).toEqual([
    { project_id: 'p1', task: 'no-such-task', status: 'error' },
  ])
})

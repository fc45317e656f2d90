import { waitUntil } from '@tests/waits'
import { expect, it, vi } from 'vitest'
import { aTaskRequest, startTestAi } from '../testing'
import { aJsonHandler, aTextHandler } from './test-handlers'

const DRAFT = '林晚掉进了江里，船夫没有回头。'
const REPAIRED = '林晚抓住了船舷，船夫回头看她。'
const FAULTY = { audit: { pass: false, issues: [{ severity: 'critical' }] } }

it.each<[string, (string | object)[], string[]]>([
  ['a draft that passes is read', [DRAFT, { audit: { pass: true, issues: [] } }], [DRAFT]],
  ['a repaired text is read and its draft is not', [DRAFT, FAULTY, REPAIRED], [REPAIRED]],
  ['a repair of a few words leaves the draft', [DRAFT, FAULTY, '改好了'], [DRAFT]],
  ['until the verdict nobody reads', [DRAFT, FAULTY], []],
])('%s', async (_case, replies, read) => {
  const handlers = [
    aTextHandler('chapter-first-draft'),
    aJsonHandler('chapter-audit', { validate: () => true }),
    aTextHandler('chapter-repair'),
  ]
  const ai = startTestAi(
    handlers,
    replies.map((reply) => (typeof reply === 'string' ? reply : JSON.stringify(reply))),
  )
  const context = { chapterId: 'c3', chapterIndex: 3, isAuditedNext: true }
  const checked = { ...context, chapterContent: DRAFT, targetWordCount: DRAFT.length, auditIssues: FAULTY.audit.issues }
  for (const [at, task] of (['chapter-first-draft', 'chapter-audit', 'chapter-repair'] as const).entries()) {
    if (at >= replies.length) break
    await ai.startStream(aTaskRequest(task, { context: at > 0 ? checked : context }))
    await waitUntil(() => ai.runs.length > at)
  }
  expect(vi.mocked(ai.knowledge.runPostGenerationPipeline).mock.calls.map(([{ text }]) => text)).toEqual(read)
})

it('an episode is looked up by the text that it has after its check', async () => {
  const ai = startTestAi(
    [aTextHandler('short-drama-episode-draft'), aTextHandler('short-drama-repair')],
    [DRAFT, REPAIRED],
  )
  const context = { chapterId: 'c3', chapterContent: DRAFT, targetWordCount: DRAFT.length }
  for (const task of ['short-drama-episode-draft', 'short-drama-repair'] as const) {
    await ai.startStream(aTaskRequest(task, { context }))
    await ai.streamEnd()
  }
  const indexed = vi.mocked(ai.knowledge.runSemanticIndexPipeline).mock.calls
  await waitUntil(() => indexed.length > 1)
  expect(indexed.map(([{ text }]) => text)).toEqual([DRAFT, REPAIRED])
})

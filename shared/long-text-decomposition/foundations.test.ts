/*
 * Checks three foundations of a job with tables of cases: how source text is cut into segments,
 * how output budgets follow from a model's capacity, and which model snapshots are refused.
 */
import { expect, it } from 'vitest'
import { modelSnapshot } from './model-snapshot'
import * as budget from './output-budget'
import { buildReadingSourceSegments } from './source-segments'

// Blank lines before the first text belong to its segment, and later ones to the segment before
// them, so the pieces join up to the whole text. Text of blanks alone is one segment, and empty
// text has none.
it.each([
  ['\n 　\n甲\r\n\r\n乙\r丙', ['\n 　\n甲\r\n\r\n', '乙\r', '丙']],
  [' \n\n', [' \n\n']],
  ['', []],
])('tiles %j with one segment for each line that has text', (text, pieces) => {
  // Segments count from `start`, here 10, so the slices take it off again.
  const segments = buildReadingSourceSegments({ text, start: 10 })
  expect(segments.map(({ start, end }) => text.slice(start - 10, end - 10))).toEqual(pieces)
})

it.each([
  [{}, [2048, 1536, 1, 174]],
  [{ maxTokens: 32_000, thinkingLevel: 'turbo' }, [12_800, 9600, 2, 600]],
  [{ maxTokens: 32_000, thinkingLevel: 'off' }, [16_000, 12_000, 3, 600]],
  [{ maxTokens: 1000, thinkingLevel: 'high' }, [800, 600, 1, 68]],
])('leaves room for thinking: %o', (capacity, sizes) => {
  expect([
    budget.decompositionCallOutputTokens(capacity),
    budget.decompositionProseCharacters(capacity),
    budget.decompositionChaptersPerSubmission(capacity),
    budget.decompositionRegistryPartNames(capacity),
  ]).toEqual(sizes)
})

it.each([
  [{ extra: [{ API_Key: 'x' }] }, '模型快照／配置不能包含凭据'],
  [{ extra: 1 }, '模型快照字段无效'],
  [{ route: undefined, family: 'other' }, '模型 route无效'],
  [{ contextWindow: 0.5 }, '模型预算无效'],
])('refuses a model snapshot with %o', (fields, message) => {
  // Valid by itself, so that the fields of the row are what causes the refusal.
  const sound = {
    catalogId: 'c',
    model: 'm',
    route: 'r',
    promptVersion: '1',
    schemaVersion: '1',
    protocol: 'responses',
  }
  expect(() => modelSnapshot({ ...sound, ...fields })).toThrow(message)
})

import { dockElapsedText, dockEntries } from '@renderer/ai/dock/entries'
import type { LongTextJobSummary, LongTextUnitRecord } from '@shared/long-text-decomposition/records'
import { expect, it } from 'vitest'
import { aJob, aUnit } from './testing'
import { longTextChapterRows, longTextUnitRetryState } from './units'
import { resultFields } from './viewer/fields'

it("counts a chapter's pieces by the units that own them now", () => {
  const input = { sourceChapters: [{ id: 'c1', title: '渡口', number: 1, chunkIds: ['a', 'b', 'c'] }] }
  const units = [
    aUnit('saved', { input, chunkIds: ['a', 'b'], attemptCount: 3 }),
    aUnit('failed', { input, chunkIds: ['c'], attemptCount: 3, status: 'failed' }),
    aUnit('split', { input, chunkIds: ['a', 'b', 'c'], status: 'superseded' }),
  ]
  expect(longTextChapterRows(undefined, new Map(units.map((unit) => [unit.id, unit])))).toMatchObject([
    { status: '部分保存 2/3 · 有失败', failedAttempts: 5, unitIds: ['saved', 'failed'] },
  ])
})

it('tells a chapter that was left out from one that is read', () => {
  const unit = (id: string, members = {}) =>
    aUnit(id, { input: { sourceChapters: [{ id, title: id, number: 1, chunkIds: [id] }] }, chunkIds: [id], ...members })
  const units = [unit('read'), unit('refused', { isSkipped: true })]
  const rows = longTextChapterRows(undefined, new Map(units.map((each) => [each.id, each])))
  expect(rows.map(({ status, saved }) => [status, saved])).toEqual([
    ['已保存', 1],
    ['已跳过', 0],
  ])
})

const errorCode = 'OUTPUT_BUDGET_EXHAUSTED'
it.each<[Partial<LongTextUnitRecord>, string, boolean]>([
  [{ errorCode, input: { tansyBlock: true } }, '缩小提交后继续', false],
  [{ errorCode, input: { tansyBlock: true }, chunkIds: ['a', 'b'], attemptCount: 3 }, '已达上限', true],
  [{ errorCode, chunkIds: ['a'], attemptCount: 3 }, '拆分后继续', false],
  [{ errorCode, kind: 'props' }, '需调整范围', true],
  [{ attemptCount: 3 }, '再试一次', false],
  [{ attemptCount: 3, kind: 'coordinator' }, '重试', false],
  [{ status: 'submission_unknown' }, '重试', false],
])('offers a failed unit its way on: %j', (members, label, disabled) => {
  expect(longTextUnitRetryState(aUnit('unit', { status: 'failed', ...members }), 3)).toMatchObject({ label, disabled })
})

it('reads a result in words, with each piece of evidence once and last', () => {
  const context = { names: new Map([['c1', '林晚']]), evidence: new Map([['e1', { id: 'e1', quote: '灯灭了。' }]]) }
  const voice = { description: '低哑', evidenceIds: ['e1'] }
  const row = {
    id: 'x',
    evidenceIds: ['e1'],
    holderId: 'c1',
    familyId: '?',
    confidence: 0.875,
    age: { basis: 'unspecified' },
    voice,
  }
  const texts = (options = {}) => resultFields(row, { ...context, ...options }).map(({ value }) => value)
  expect(texts()).toEqual(['林晚', '关联待核实', '88%', '原文未明确，待核实', '描述：低哑', '灯灭了。'])
  expect(texts({ compactReading: true })).toEqual(['林晚', '关联待核实', '描述：低哑', '灯灭了。'])
})

it.each<[Partial<LongTextJobSummary>, number]>([
  [{ goals: ['props'] }, 0],
  [{ goals: ['props', 'scenes'] }, 1],
  [{ goals: ['props', 'full-book'] }, 1],
])('docks a job whose props are imported only while it has more to give: %j', (members, count) => {
  const job = aJob({
    status: 'awaiting_review',
    configuration: { reviewAcknowledged: { props: 'result' } },
    ...members,
  })
  expect(dockEntries([job], [])).toHaveLength(count)
})

it('docks the six newest jobs, in the order of their start, and the tasks that have no place of their own', () => {
  const jobs = [1, 2, 3, 4, 5, 6, 7].map((day) =>
    aJob({ id: `${day}`, createdAt: `2026-01-0${day}`, updatedAt: `2026-02-0${day === 3 ? 9 : day}` }),
  )
  const run = (kind: string, key: string) => ({
    kind,
    key,
    label: '',
    projectId: 'p1',
    startedAt: 0,
    stage: 'running' as const,
  })
  const runs = [
    run('chapter-draft', 'draft'),
    run('chapter-draft', 'short-drama-script-split:1'),
    run('chapter-assistant', 'chat'),
  ]
  expect(dockEntries(jobs, runs).map(({ key }) => key.at(-1))).toEqual([...'7654321'])
  expect([999, 59_400, 59_600, 61_000].map((now) => dockElapsedText(runs[0]!, now))).toEqual([
    '刚刚启动',
    '已用时 59s',
    '已用时 1m',
    '已用时 1m1s',
  ])
})

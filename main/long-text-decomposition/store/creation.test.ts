import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { buildAdaptationChapterIndex } from '@shared/adaptation/chapter-index'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { expect, it } from 'vitest'
import type { LongTextJobDefinition } from './api'
import { ASSET_JOB, fenceOf, modelsWith, nextLogin, openTestStore, PLAIN_JOB, scope, sourceOf } from './testing'

const twice = { revision: 'v1', chapters: [1, 2].map(() => ({ id: 'a', title: '', text: '字' })) }
const smallWindow = modelsWith('asset-simple-1', { contextWindow: 40_000, maxOutputTokens: 32_000 })
const gapFill = (name: string) => ({
  ...ASSET_JOB,
  configuration: { ...ASSET_JOB.configuration, targetedAsset: { name } },
})

it.each<[Partial<LongTextJobDefinition>, string]>([
  [{ goals: [] }, '产出目标无效'],
  [{ source: twice }, '章节 ID 重复'],
  [{ source: sourceOf('') }, '来源正文为空或超出上限'],
  [{ chunking: { maxCharacters: 100, overlapCharacters: 50 } }, '分片预算无效'],
  [{ configuration: { deep: [{ API_KEY: 'x' }] } }, '不能包含凭据'],
  [{ ...ASSET_JOB, models: smallWindow }, '需要约 49,000 token 的上下文窗口，这条线路只有 40,000'],
  [{ source: sourceOf(...Array(700).fill('字')) }, '需要约 140,000 token 的上下文窗口，这条线路只有 128,000'],
  [gapFill('无名氏'), '正文未找到该名称或线索'],
  [{ ...gapFill('林晚'), goals: ['characters', 'props'] }, '定向补漏须选择一种资产'],
])('refuses a job and stores nothing: %#', (change, message) => {
  const { store } = openTestStore()
  expect(() => store.createJob({ ...PLAIN_JOB, ...change })).toThrow(message)
  expect(store.listJobs({ projectId: 'p1' })).toEqual({ items: [], hasMore: false })
})

it.each([
  ['字'.repeat(13_000), ['1–6500', '6261–12760', '12521–13000']],
  [`${'字'.repeat(4000)}\n${'字'.repeat(3000)}`, ['1–6500', '6261–7001']],
  [`${'字'.repeat(5000)}\n${'字'.repeat(2000)}`, ['1–5001', '4762–7001']],
  [`字${'😀'.repeat(3500)}`, ['1–6499', '6260–7001']],
])('cuts a chapter at line breaks and never inside a character: %#', (text, ranges) => {
  const units = openTestStore()
    .start({ ...PLAIN_JOB, source: sourceOf('', text) })
    .units()
  expect(units.map(({ title }) => title)).toEqual(ranges.map((range) => `第2章 · ${range}`))
  expect(units[0]?.input?.sourceChapters).toMatchObject([{ id: 'c2', number: 2 }])
})

it('gathers the chunks of an older job into batches', () => {
  const source = sourceOf(...Array(4).fill('字'.repeat(2000)))
  const { units } = openTestStore().start({ ...ASSET_JOB, source, configuration: {} })
  expect(units().map(({ title }) => title)).toEqual([
    '共读批次 1 · 第1–3章（3片） · 第1章 ～ 第3章',
    '共读批次 2 · 第4章（1片） · 第4章',
  ])
})

it('tells the coordinates of the source, and whether it is still the same', () => {
  const { store, start, save } = openTestStore()
  const { access, claim } = start()
  const index = store.getSourceIndex(access)
  expect(index.chapters.flatMap(({ startOffset, endOffset }) => [startOffset, endOffset])).toEqual([0, 6, 8, 15])
  expect(index.assetExtractionRecords).toBeUndefined()
  for (const claimed of [claim(), claim()]) save(fenceOf(claimed))
  expect(store.getSourceIndex(access).assetExtractionRecords).toHaveLength(2)

  const { source } = ASSET_JOB
  const paused = start(ASSET_JOB).access
  const matches = (change: (chapter: LongTextSourceChapter, at: number) => LongTextSourceChapter) =>
    store.validateSource({ ...paused, chapters: source.chapters.map(change).toReversed() }).matches
  // Numbered anew, and moved to another volume.
  const heading = (at: number) => `第${at + 7}章 夜渡`
  expect(
    matches(({ id, text }, at) => ({ id, title: heading(at), text: `${heading(at)}\n${text}`, volume: '卷二' })),
  ).toBe(true)
  expect(matches((chapter, at) => (at ? chapter : { ...chapter, text: '改过' }))).toBe(false)
  expect(store.validateSource({ ...paused, chapters: source.chapters.slice(1) }).matches).toBe(false)
})

it('knows a reference work again, wherever its chapters began for the job', () => {
  const { store, start } = openTestStore()
  const text = '\r\n写在前面。\r\n第1章\r\n夜。\r\n第2章\r\n雨。'
  const [place] = buildAdaptationChapterIndex(text)
  const legacySource = { hash: '', chapters: [{ ...place!, startOffset: 6 }] }
  const jobs = [
    { ...PLAIN_JOB, source: sourceOf(text.slice(2, 9), text.slice(9)) },
    { ...PLAIN_JOB, source: sourceOf('第1章\n夜。\n第2章\n雨。'), configuration: { legacySource } },
  ]
  const texts = [text, text.replaceAll('\r', ''), text.replace('夜', '晨')]
  for (const job of jobs) {
    const { access } = start(job)
    expect(texts.map((now) => store.isReadFrom({ ...access, text: now }))).toEqual([true, true, false])
  }
})

it('reuses a card under a new login and other settings and binds it to the new source, but not for another team or model', () => {
  const { store, start, save } = openTestStore()
  const first = start()
  for (const quote of ['林晚', '不在原文']) {
    const fence = fenceOf(first.claim())
    const [chunk] = store.getUnitInput(fence).chunks
    const place = { chunkId: chunk?.id, chunkHash: chunk?.hash, chapterId: chunk?.chapterId, start: 0, end: chunk?.end }
    const content = { evidence: [{ id: 'old', quote, start: 0, end: 2 }], characters: [{ evidenceIds: ['old'] }] }
    save(fence, { type: 'reading-card', schemaVersion: 1, complete: true, ...place, ...content })
  }

  const second = start({
    ...PLAIN_JOB,
    scope: nextLogin,
    source: sourceOf('林晚推开门。', '船夫撑篙而来。', '新的一章'),
  })
  expect(second.statuses()).toEqual(['done', 'pending', 'pending'])
  const result = store.getResult({ ...second.access, resultId: second.units()[0]?.resultId ?? '' })
  const id = expect.stringMatching(/^evidence-[0-9a-f]{24}$/)
  const sourceHash = store.getSummary(second.access).source.hash
  expect(result).toMatchObject({
    reusedFrom: { jobId: first.access.jobId },
    data: { sourceHash, evidence: [{ id, sourceHash }], characters: [{ evidenceIds: [id] }] },
  })
  const apart = start({
    ...PLAIN_JOB,
    source: { revision: 'v2', chapters: [{ id: 'x', title: '序', text: '\n林晚推开门。' }] },
  })
  expect(store.getResult({ ...apart.access, resultId: apart.units()[0]?.resultId ?? '' }).data).toMatchObject({
    chapterId: 'x',
    evidence: [{ id, quote: '林晚', chapterTitle: '序', start: 1, end: 3 }],
  })
  expect(start({ ...PLAIN_JOB, scope: { ...scope, teamId: 't2' } }).statuses()).toEqual(['pending', 'pending'])

  const models = modelsWith('longtext-3', { contextWindow: 200_000, maxOutputTokens: 30_000 })
  expect(start({ ...PLAIN_JOB, models }).statuses()).toEqual(['done', 'pending'])
  const another = { ...models, reading: { ...models.reading, model: 'another' } }
  expect(start({ ...PLAIN_JOB, models: another }).statuses()).toEqual(['pending', 'pending'])
})

it('shares the readings of two jobs that are under way at once', () => {
  const { start, save } = openTestStore()
  const source = sourceOf('林晚推开门。', '船夫撑篙而来。', '雨停了。')
  const [one, other] = [start({ ...PLAIN_JOB, source }), start({ ...PLAIN_JOB, source })]
  const [first, second] = [fenceOf(one.claim()), fenceOf(other.claim())]
  expect(second.unitId).not.toBe(first.unitId)
  save(first)
  save(second)
  const last = fenceOf(other.claim())
  expect(other.statuses()).toEqual(['done', 'done', 'running'])
  save(last)
  expect(one.claim()).toBeNull()
  expect(one.statuses()).toEqual(['done', 'done', 'done'])
})

it('reads for a gap fill only the chapters of the name and, once each, those of its aliases', () => {
  const { store, start } = openTestStore()
  // Another job leaves other chunks of the same chapters in the shared source.
  start({
    ...ASSET_JOB,
    configuration: {},
    source: sourceOf('林晚，人称阿晚。', '船夫的师父', '阿晚上了船。'.repeat(4)),
    chunking: { maxCharacters: 16 },
  })
  const { access, units } = start({
    ...gapFill('林晚'),
    source: sourceOf('林晚，人称阿晚。', '船夫的师父', '阿晚上了船。'.repeat(4)),
  })
  const expand = (...aliases: string[]) => store.expandTargetedReading({ ...access, aliases }).counts.total
  expect([expand('林晚', '师父'), expand('阿晚'), expand('阿晚'), expand('无处可寻'), expand('船夫')]).toEqual([
    2, 3, 3, 3, 3,
  ])
  expect(units().map(({ title }) => title)).toEqual(['通读块 1 · 第1章 ～ 第1章', '第1章 · 1–8', '别名补查 · 第3章'])
})

it.each([
  [true, 8],
  [false, 2],
])('asks before a gap fill reads many more chapters than were announced (%s)', (isAgreed, total) => {
  const { store, start } = openTestStore()
  const texts = Array.from({ length: 6 }, () => '阿晚上了船。')
  const { access, scoped } = start({ ...gapFill('林晚'), source: sourceOf('林晚，人称阿晚。', ...texts) })
  const expand = () => store.expandTargetedReading({ ...access, aliases: ['阿晚'] })
  const asked = expand()
  expect(asked).toMatchObject({ status: 'blocked', counts: { total: 2 }, configuration: { targetedConsent: 'asked' } })
  expect(asked.error).toContain('“阿晚”也是“林晚”的叫法，另有 6 处正文提到')
  store.resume({ ...scoped, retryUnknown: isAgreed })
  expect(expand()).toMatchObject({ status: 'running', counts: { total } })
})

it('asks once two further names together lead to many more chapters', () => {
  const { store, start } = openTestStore()
  const texts = ['阿晚', '阿晚', '阿晚', '晚娘', '晚娘', '晚娘'].map((name) => `${name}上了船。`)
  const { access } = start({ ...gapFill('林晚'), source: sourceOf('林晚，人称阿晚。', ...texts) })
  const expand = (alias: string) => store.expandTargetedReading({ ...access, aliases: [alias] })
  expect([expand('阿晚'), expand('晚娘')]).toMatchObject([{ status: 'running' }, { status: 'blocked' }])
})

it('leaves nothing of a deleted project in its files, and keeps the others', () => {
  const { store, start, dbPath } = openTestStore()
  const kept = start({ ...PLAIN_JOB, projectId: 'p2', source: sourceOf('别的书') })
  const { access, claim } = start()
  const diagnostic = { phase: 'parse', code: 'X', message: '', rawText: '林晚' } as const
  store.failAttempt({ ...fenceOf(claim()), message: '坏', diagnostic })
  store.stageResult({ ...fenceOf(claim()), data: '林晚' })
  store.deleteProject(access)

  const folder = dirname(dbPath)
  const bytes = Buffer.concat(readdirSync(folder).map((name) => readFileSync(join(folder, name))))
  expect(['林晚', access.jobId, '别的书'].map((text) => bytes.includes(text))).toEqual([false, false, true])
  expect(kept.statuses()).toEqual(['pending'])
})

import { expect, it } from 'vitest'
import { buildAdaptationChapterIndex } from './chapter-index'
import { buildAggregatePacket, dedupeChunkResults } from './chunk-results'
import { clean } from './draft-values'
import {
  ADAPTATION_SOURCE_PASS_CHAR_CAP,
  buildChapterRangePackets,
  buildChunkPassPackets,
  buildSourceChunks,
  buildSourcePacket,
  chapterManifestForPacket,
} from './source-packets'
import { resolveStage } from './stage-reference'
import { normalizeStageCandidate } from './stages'

const bookOf = (...lengths: number[]) =>
  lengths.map((length, at) => `第${at + 101}章 灯船\n${'雨'.repeat(length)}\n`).join('')

it('reads a short book in one request as it stands, and a long one in passes that lose nothing', () => {
  const short = bookOf(10, 10)
  expect(buildChunkPassPackets(short, buildAdaptationChapterIndex(short))).toEqual([short])

  const long = bookOf(13_000, 50_000, 5000)
  const chapters = buildAdaptationChapterIndex(long)
  expect(buildSourceChunks(long, chapters).map(({ id, text }) => [id, text.length])).toContainEqual([
    'chapter-101-1-3',
    1009,
  ])
  const packets = buildChunkPassPackets(long, chapters)
  expect(packets.map((packet) => packet.split('雨').length - 1).reduce((sum, count) => sum + count)).toBe(68_000)
  expect(packets).toHaveLength(2)
  expect(packets[1]).toContain('这是第 2/2 个真实原文分块任务，覆盖原书第 102～103 章。')
  expect(chapterManifestForPacket(packets[1] ?? '', chapters).map(({ number }) => number)).toEqual([102, 103])
  expect(chapterManifestForPacket(short, chapters)).toHaveLength(3)
})

it('is done at once with thousands of blank lines or quotation marks', () => {
  const text = `${'\n'.repeat(120_000)}第一天，雾起。\n\n第1章 灯船\n第2章 来信`
  expect(buildAdaptationChapterIndex(text).map(({ title }) => title)).toEqual(['第1章 灯船', '第2章 来信'])
  expect(clean(`“灯${'”'.repeat(120_000)}船”`)).toHaveLength(120_004)
})

it('shows the start, the middle and the end of a text that is too long', () => {
  const text = `${'甲'.repeat(600)}${'乙'.repeat(600)}${'丙'.repeat(600)}`
  const packet = buildSourcePacket(text, buildAdaptationChapterIndex(text), 100)
  expect(packet).toMatch(/^甲{45}\n\n【系统说明】原文约 1800 字/)
  expect(packet).toMatch(
    /【中段代表片段】\n乙{20}\n\n【结尾代表片段】\n丙{35}\n\n【章节清单】\nchunk-1\|第1章\|原文分块 1$/,
  )
  expect(buildSourcePacket('甲'.repeat(ADAPTATION_SOURCE_PASS_CHAR_CAP), [])).not.toContain('【')
})

it('packs the chapters of a range, and cuts only those beyond the cap', () => {
  const text = bookOf(20, 210, 20, 20)
  const chapters = buildAdaptationChapterIndex(text)
  const packets = buildChapterRangePackets(text, chapters, 101, 103, 100)
  expect(packets.map((packet) => packet.match(/【.*?】/g))).toEqual([
    ['【chapter-101-1｜第101章】'],
    ['【chapter-102-2｜第102章｜片段1】'],
    ['【chapter-102-2｜第102章｜片段2】'],
    ['【chapter-102-2｜第102章｜片段3】', '【chapter-103-3｜第103章】'],
  ])
  expect(buildChapterRangePackets(text, chapters, 1, 4)).toEqual([])
})

it('finds the stage that a model means', () => {
  const stages = [{ title: '入局' }, { id: 'b', title: '灯船夜渡' }, { title: '夜渡' }].map(normalizeStageCandidate)
  const meant = (reference: unknown) => resolveStage(reference, stages)?.index
  expect(['', 'B', '“灯船 夜渡”', '第二幕·灯船夜渡', '夜渡', '阶段３', '入局之前', '番外'].map(meant)).toEqual([
    1,
    2,
    2,
    2,
    3,
    3,
    undefined,
    undefined,
  ])
  expect(resolveStage('b', stages, stages[2])?.index).toBe(3)
})

it('brings the results of the passes together', () => {
  const results = [
    { stages: [{ id: 'a' }, { title: '入局' }], note: '' },
    { stages: [{ id: 'a' }, { title: '入局' }, { id: 'b' }] },
  ]
  expect(dedupeChunkResults('adaptation-stage-map', results)).toEqual([results[0], { stages: [{ id: 'b' }] }])
  expect(dedupeChunkResults('adaptation-tone-profile', results)).toEqual(results)

  const packet = buildAggregatePacket('stage candidates', Array(30).fill({ text: '雨'.repeat(9000) }))
  expect(packet.match(/雨+/g)?.map(({ length }) => length)).toEqual(Array(30).fill(6000 - '{"text":"'.length))
})

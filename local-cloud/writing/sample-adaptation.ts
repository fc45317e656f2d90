// The sample answers of the tasks that take a novel apart, in the tagged blocks that a model is asked for.
import { draftLabelOf } from '@shared/adaptation/draft-compiler'
import { compileStageResult } from '@shared/adaptation/result-compilers'
import { asRecord, asText, finiteNumber, isRecord, parseJson, recordList, type UnknownRecord } from '@shared/values'
import {
  type SampleSource,
  sampleBook,
  sampleCards,
  sampleCast,
  sampleLead,
  sampleRange,
  sampleStages,
  sampleTone,
} from './adaptation-story'
import { SAMPLE_NAMES } from './long-text/material'

/**
 * These win over draftLabelOf.
 */
const LABELS: Record<string, string> = { participatingCharacterIds: 'CHARACTERS', sourceRefs: 'EVIDENCE_REFS' }
/** Given by the script that reads the answer, or written as a range. */
const UNWRITTEN = /^(?:id|index)$|Chapter(?:Start|End)$|Episode(?:Start|End)$/

const itemText = (item: unknown) =>
  isRecord(item) ? `第${item.chapterNumber}章：${asText(item.reason)}` : asText(item)

/**
 * Gives the lines of one field, or none for an empty list, an empty text or a name that UNWRITTEN
 * matches. Lists are handled first, so that pattern never drops one.
 */
function fieldText([member, value]: [string, unknown]): string[] {
  const label = LABELS[member] ?? draftLabelOf(member)
  if (Array.isArray(value)) return value.length > 0 ? [`${label}:`, ...value.map((item) => `- ${itemText(item)}`)] : []
  return value === '' || UNWRITTEN.test(member) ? [] : [`${label}: ${value}`]
}

/**
 * The range lines are made here because UNWRITTEN keeps the same members out of the field lines.
 * Chapters 3 and 5 give "SOURCE_RANGE: 第3章至第5章"; a start that is absent or zero gives no line.
 */
function blockOf(tag: string, record: UnknownRecord): string {
  const { sourceChapterStart, sourceChapterEnd, targetEpisodeStart, targetEpisodeEnd } = record
  return [
    `<${tag}>`,
    ...(sourceChapterStart ? [`SOURCE_RANGE: 第${sourceChapterStart}章至第${sourceChapterEnd}章`] : []),
    ...(targetEpisodeStart ? [`TARGET_RANGE: 第${targetEpisodeStart}集至第${targetEpisodeEnd}集`] : []),
    ...Object.entries(record).flatMap(fieldText),
    `</${tag}>`,
  ].join('\n')
}

const blocksOf = (tag: string, records: readonly UnknownRecord[]) => records.map((record) => blockOf(tag, record))

/**
 * The label goes into the pattern unescaped, so it may itself be a pattern, like the one for the
 * lead. A group in it must be non-capturing, or index 1 would no longer hold the rest of the line.
 * No match gives an empty text.
 */
const lineOf = (prompt: string, label: string) => new RegExp(`^${label}：(.*)$`, 'm').exec(prompt)?.[1] ?? ''
const jsonLine = (prompt: string, label: string) => parseJson(lineOf(prompt, label))

const numbersOf = (records: unknown, member: string) =>
  recordList(records).flatMap((record) => finiteNumber(record[member]) ?? [])

/** The chapters of the index, of the labels in the text, or where the plot cards begin. */
function sourceOf(prompt: string): SampleSource {
  const labels = [...prompt.matchAll(/【[^｜】\n]+｜第(\d+)章】/g)].map(([, number]) => Number(number))
  const cards = numbersOf(jsonLine(prompt, '剧情卡'), 'sourceChapterStart')
  // The first list with a number in it wins. The closing [1] means there is always at least one
  // chapter.
  const numbers =
    [numbersOf(jsonLine(prompt, '章节索引'), 'number'), labels, cards, [1]].find((it) => it.length > 0) ?? []
  // lineOf gives an empty text when the line is absent, so the fallbacks need || and would not be
  // reached with ??.
  const lead =
    lineOf(prompt, '唯一主角视角') ||
    asText(asRecord(jsonLine(prompt, '主角(?:确认)?')).name) ||
    SAMPLE_NAMES.characters
  return { lead, chapters: numbers.map((number) => ({ id: `chapter-${number}`, number })) }
}

function stageMap(prompt: string): string {
  const source = sourceOf(prompt)
  // Without this sentence all its parts are undefined, and the missing title below makes
  // sampleStages run without a focus. The index may be an empty text, since the pattern allows no
  // digits.
  const [, index, title] = /只重新分析阶段 (\d*)“(.*)”，只返回/.exec(prompt) ?? []
  const [, targetEpisodeStart, targetEpisodeEnd] = /目标集数保持第(\d+)集至第(\d+)集/.exec(prompt) ?? []
  const focus = { index, title, targetEpisodeStart, targetEpisodeEnd }
  const { stages } = compileStageResult(
    { stages: sampleStages(source, title === undefined ? undefined : focus) },
    { targetEpisodeCount: lineOf(prompt, '目标集数') },
  )
  // For a chunk of the source only the stages are written, without the blocks on tone and on the
  // book.
  const isChunk = prompt.includes('当前是原文分块')
  const memory = isChunk ? [] : [blockOf('TONE', sampleTone(source)), blockOf('BOOK_UNDERSTANDING', sampleBook(source))]
  return [...blocksOf('STAGE', stages), ...memory].join('\n')
}

function plotCards(prompt: string): string {
  const source = sourceOf(prompt)
  const stage = asRecord(jsonLine(prompt, '当前阶段'))
  // The ranges stand in the sentence as objects joined by "、". Turned into commas and put in
  // brackets they parse as one list: {"start":1,"end":3}、{"start":5,"end":6} gives two gaps.
  // Without the sentence the list is empty.
  const given = /只检查这些章节范围：(.*?)。/.exec(prompt)?.[1]?.replaceAll('}、{', '},{') ?? ''
  const gaps = recordList(parseJson(`[${given}]`)).map(({ start, end }) => ({ start: Number(start), end: Number(end) }))
  // A packet may hold only a part of the stage.
  const { start, end } = sampleRange(source)
  // The range of the chapters found in the prompt comes after the spread, so it replaces the one
  // that the stage states.
  const cards = sampleCards(source, { ...stage, sourceChapterStart: start, sourceChapterEnd: end }, { gaps })
  return blocksOf('CARD', cards).join('\n')
}

function characterBible(prompt: string): string {
  const { characters, relationships } = sampleCast(sourceOf(prompt))
  return [...blocksOf('CHARACTER', characters), ...blocksOf('RELATIONSHIP', relationships)].join('\n')
}

export const ADAPTATION_SAMPLES: Record<string, (prompt: string) => string> = {
  'adaptation-lead-identify': (prompt) => blockOf('LEAD', sampleLead(sourceOf(prompt))),
  'adaptation-stage-map': stageMap,
  'adaptation-tone-profile': (prompt) => blockOf('TONE', sampleTone(sourceOf(prompt))),
  'adaptation-plot-cards': plotCards,
  'adaptation-character-bible': characterBible,
}

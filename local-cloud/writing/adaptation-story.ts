// A sample adaptation for the chapters that were given. Jobs answer it as JSON, single tasks as tagged blocks.
import type { ChapterRange } from '@shared/adaptation/chapter-ranges'
import { finiteNumber, type UnknownRecord } from '@shared/values'
import { sampleText } from './long-text/material'

export interface SampleSource {
  lead: string
  chapters: readonly { id: unknown; number: number }[]
}

const ALLY = '示例盟友'
const OLD_FRIEND = '示例旧友'

const told = (...members: string[]) => Object.fromEntries(members.map((member) => [member, sampleText('内容')]))
const empty = (...members: string[]) => Object.fromEntries(members.map((member) => [member, []]))

/** Equal shares, one after the other. They overlap only when there are fewer chapters than shares. */
function sharesOf({ start, end }: ChapterRange, count: number): ChapterRange[] {
  const edge = (at: number) => start + Math.floor((at * (end - start + 1)) / count)
  return Array.from({ length: count }, (_, at) => ({ start: edge(at), end: Math.max(edge(at), edge(at + 1) - 1) }))
}

/** From the first chapter to the last before a gap: no range may span a chapter that was not given. */
export function sampleRange({ chapters }: SampleSource): ChapterRange {
  const numbers = new Set(chapters.map(({ number }) => number))
  const start = chapters[0]?.number ?? 1
  let end = start
  while (numbers.has(end + 1)) end++
  return { start, end }
}

export function rangeOf({ sourceChapterStart, sourceChapterEnd }: UnknownRecord, { start, end }: ChapterRange) {
  return { start: finiteNumber(sourceChapterStart) || start, end: finiteNumber(sourceChapterEnd) || end }
}

const evidenceAt = ({ chapters }: SampleSource, number: number) =>
  chapters
    .filter((chapter) => chapter.number === number)
    .map(({ id }) => ({ chapterId: id, chapterNumber: number, reason: sampleText('依据') }))

export const sampleLead = (source: SampleSource): UnknownRecord => ({
  ...{ id: 'lead-1', name: source.lead, role: 'other', confidence: 0.9, reason: sampleText('理由') },
  evidenceRefs: evidenceAt(source, sampleRange(source).start),
})

/** Up to four stages; only the given one when there is one. */
export function sampleStages(source: SampleSource, focus?: UnknownRecord): UnknownRecord[] {
  const whole = sampleRange(source)
  const ranges = focus ? [rangeOf(focus, whole)] : sharesOf(whole, Math.min(4, whole.end - whole.start + 1))
  return ranges.map(({ start, end }, at) => ({
    ...{ id: focus?.id ?? `stage-${at + 1}`, index: focus?.index ?? at + 1 },
    ...{ title: focus?.title ?? `示例阶段${at + 1}`, sourceChapterStart: start, sourceChapterEnd: end },
    targetEpisodeStart: focus?.targetEpisodeStart ?? 0,
    targetEpisodeEnd: focus?.targetEpisodeEnd ?? 0,
    ...told('startState', 'endState', 'goal', 'obstacle', 'personality', 'emotionalNeed'),
    ...told('turningPoint', 'stagePayoff', 'transitionHook'),
    protagonistEvents: [sampleText(`${source.lead}出发`), sampleText(`${source.lead}得手`)],
    evidenceRefs: [`第${start}章：【示例】依据`],
  }))
}

interface Focus {
  card?: UnknownRecord
  gaps?: readonly ChapterRange[]
}

/** Two cards of the stage; one for each of its gaps, or only the given one. */
export function sampleCards(source: SampleSource, stage: UnknownRecord, { card, gaps = [] }: Focus): UnknownRecord[] {
  const whole = rangeOf(stage, sampleRange(source))
  const gapsHere = gaps
    .map(({ start, end }) => ({ start: Math.max(start, whole.start), end: Math.min(end, whole.end) }))
    .filter(({ start, end }) => start <= end)
  const ranges = card ? [rangeOf(card, whole)] : gaps.length > 0 ? gapsHere : sharesOf(whole, 2)
  return ranges.map(({ start, end }, at) => ({
    ...{ id: '', stageId: stage.id, title: card?.title ?? `示例剧情卡${at + 1}`, synopsis: sampleText('剧情') },
    storyBeats: [sampleText('起因'), sampleText('结果')],
    function: at === 0 ? 'trigger' : 'payoff',
    ...{ sourceChapterStart: start, sourceChapterEnd: end, targetEpisodeStart: 0, targetEpisodeEnd: 0 },
    sourceRefs: evidenceAt(source, start),
    participatingCharacterIds: [source.lead, at === 0 ? ALLY : OLD_FRIEND],
    protagonistRelation: 'direct-action',
    ...told('protagonistGoal', 'protagonistAction', 'protagonistObstacle', 'protagonistChoice', 'protagonistResult'),
    ...told('protagonistStateChange', 'nextHook', 'conflict', 'result', 'emotionalEffect'),
    ...empty('dependencies', 'dependentCards', 'mergeCandidates'),
  }))
}

/** The lead and two others, one of whom could take the other's part. */
export function sampleCast(source: SampleSource) {
  const { start, end } = sampleRange(source)
  const evidenceRefs = evidenceAt(source, start)
  const characters = [source.lead, ALLY, OLD_FRIEND].map((name, at) => ({
    ...{ id: `character-${at + 1}`, name, gender: '', age: '' },
    ...told('identity', 'socialStatus', 'background', 'personality', 'goal', 'fearOrWeakness'),
    ...told('dramaticFunction', 'protagonistImpact', 'participationSummary'),
    ...{ firstAppearanceChapter: start, lastAppearanceChapter: end, evidenceRefs },
    ...empty('aliases', 'relationshipIds', 'stageIds'),
    ...(name === OLD_FRIEND
      ? { mergeCandidates: [ALLY], mergeConfidence: 0.7, ...told('mergeReason', 'mergePlan', 'mergeRisk') }
      : { mergeCandidates: [], mergeConfidence: 0, mergeReason: '', mergePlan: '', mergeRisk: '' }),
  }))
  const relationships = [ALLY, OLD_FRIEND].map((name, at) => ({
    ...{ id: `relationship-${at + 1}`, fromCharacterId: source.lead, toCharacterId: name, type: '示例关系' },
    ...{ description: sampleText('关系'), intensity: 70 - at * 20, stageIds: [], evidenceRefs },
  }))
  return { characters, relationships }
}

export const sampleTone = (source: SampleSource): UnknownRecord => ({
  ...told('coreTone', 'genrePromise', 'audiencePromise', 'narrativeVoice', 'pacing'),
  ...told('conflictTemperature', 'dialogueStyle'),
  emotionalPalette: ['示例：压抑', '示例：痛快'],
  ...{ humorLevel: 20, romanceLevel: 30, darknessLevel: 40 },
  mustKeepRules: [sampleText('必须保留')],
  avoidRules: [sampleText('避免跑偏')],
  deviationWarnings: [sampleText('偏离警告')],
  evidenceRefs: evidenceAt(source, sampleRange(source).start),
})

export const sampleBook = (source: SampleSource): UnknownRecord => ({
  ...told('wholeBookSummary', 'protagonistArc', 'coverageNote'),
  majorStoryLines: [sampleText('主线')],
  keyTurningPoints: [sampleText('转折')],
  evidenceRefs: evidenceAt(source, sampleRange(source).start),
})

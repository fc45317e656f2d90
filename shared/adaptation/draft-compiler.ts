// Turns the reply to a task of the adaptation into records. Nothing here fails: what is missing has its default, and
// the draft says that it is partial.
import { findJsonObject } from '../ai/extract-json'
import { tellsNothing, withoutLeftOut } from '../ai/left-out'
import { readShare } from '../ai/reply-values'
import type { ADAPTATION_TASK_NAMES } from '../ai/task-kinds'
import { parseUnitNumberToken, toAsciiDigits, UNIT_NUMBER_TOKEN_PATTERN } from '../text/unit-numbers'
import { finiteNumber, type UnknownRecord } from '../values'
import { PERSONAL_TEXTS } from './characters'
import { type DraftFields, draftBlocks, parseDraftFields } from './draft-fields'
import { clean, evidence, leadingWord, list, nameList, sentences } from './draft-values'
import { protagonistRelationOf } from './result-compilers'
import { ADAPTATION_CARD_FUNCTION_LABELS } from './run-labels'
import { ADAPTATION_CARD_FUNCTIONS, type AdaptationCardFunction } from './run-types'

/**
 * Taken from the list of task names, so a task added there won't compile until READERS has an
 * entry for it.
 */
export type AdaptationTaskName = (typeof ADAPTATION_TASK_NAMES)[number]

export interface AdaptationDraft extends UnknownRecord {
  __compiled: true
  /** Something that the task demands is missing. Absent when the model answered in JSON. */
  __partial?: boolean
  /**
   * The reply unchanged, kept for JSON and tagged answers alike.
   */
  __rawDraft: string
}

/** What models write beside the value and its label. */
const OTHER_FUNCTION_NAMES: Readonly<Record<AdaptationCardFunction, string[]>> = {
  opening: ['开场'],
  trigger: ['触发', '危机'],
  escalation: ['升级'],
  reversal: ['反转'],
  reveal: ['揭示', '真相'],
  relationship: ['关系'],
  'emotional-reward': ['回报'],
  payoff: ['兑现'],
  transition: ['承接', '过渡'],
}

// Never from the middle of a number, or an endless one would be tried from each of its digits.
const NUMBER = `(?<!${UNIT_NUMBER_TOKEN_PATTERN}?)(${UNIT_NUMBER_TOKEN_PATTERN})`
/**
 * Taken out before chapters are looked for: 第1卷第3章至第1卷第9章 becomes 第3章至第9章, and the 1 of the volume
 * can't pass for a start.
 */
const VOLUME_OR_COUNT = new RegExp(`第?\\s*${NUMBER}\\s*[卷部]|共\\s*${NUMBER}`, 'g')
/** 前10集 */
const FIRST_UNITS = new RegExp(`前\\s*(?=${UNIT_NUMBER_TOKEN_PATTERN}\\s*[章集回])`)
/** Each of 第1章、第3章 and of 5-8, but not the 3 of 第12章：3天后. */
const UNITS = new RegExp(`${NUMBER}\\s*(?=[章集回至到、，,~～→\\p{Pd}]|$)`, 'gu')
/** Behind the first number they tell of others: 5-8（共3章） or 第5章至第8章，对应第40集. */
const NOTES = /[（(][^）)]*[）)]?|(?:[；;。]|[，,](?!\s*第))[\s\S]*/g
/**
 * Has to name each tag that a reader below asks for. With one missing, a brace in the text of such
 * a block could be taken for the start of a JSON answer.
 */
const TAG = /<(?:LEAD|STAGE|TONE|BOOK_UNDERSTANDING|CARD|CHARACTER|RELATIONSHIP)\b/i

/** The label of `startState` is START_STATE. */
export const draftLabelOf = (member: string) => member.replace(/[A-Z]/g, '_$&').toUpperCase()

const isTold = (value: string) => !tellsNothing(value)

/** The first that says something. */
const text = (fields: DraftFields, ...labels: string[]) =>
  labels.map((label) => clean(fields.get(label))).find(isTold) ?? ''

/** The first of a text such as 85/100 or 约20. */
function number(fields: DraftFields, label: string, fallback: number): number {
  // Without digits there is no match, and the empty list leaves the amount undefined.
  const [amount] = /\d+(?:\.\d+)?/.exec(toAsciiDigits(text(fields, label))) ?? []
  // With || a 0 gives way to the fallback as well, so a written intensity of 0 becomes 50.
  return finiteNumber(amount) || fallback
}

/**
 * A number from 0 to 1: 85% is 0.85 and 8/10 is 0.8. A word such as 高 gives 0.
 */
const share = (fields: DraftFields, label: string) => readShare(text(fields, label)) ?? 0

/**
 * Each name serves twice, as the key of the result and, through draftLabelOf, as the label to
 * read: nextHook is read from NEXT_HOOK. Renaming a member here therefore changes what is read
 * from the reply, and a misspelt one yields an empty value with no type error.
 */
const members = <T>(read: (value: unknown) => T, fields: DraftFields, names: readonly string[]) =>
  Object.fromEntries(names.map((name) => [name, read(fields.get(draftLabelOf(name)))]))

const texts = (fields: DraftFields, ...names: string[]) => members(clean, fields, names)
const lists = (fields: DraftFields, ...names: string[]) => members(list, fields, names)
/**
 * Filtered after the split, so a （此处省略） among real events goes alone and its neighbours stay.
 */
const events = (fields: DraftFields, ...names: string[]) =>
  members((value) => sentences(value).filter(isTold), fields, names)
const evidenceOf = (fields: DraftFields) => evidence(fields.get('EVIDENCE_REFS'))

/**
 * Gives the first number as the start and the largest as the end, so the end is never below the
 * start. The fallback serves only when no number is left.
 */
function range(fields: DraftFields, label: string, fallback: [number, number]): [number, number] {
  // 前三章 becomes 1-三章 and so reads as 1 to 3.
  const written = text(fields, label).replace(VOLUME_OR_COUNT, '').replace(FIRST_UNITS, '1-')
  // Cut to the first number before the notes go: a bracket or a 。 ahead of it would otherwise take
  // the range along. 第5章至第8章，对应第40集 leaves 5章至第8章.
  const own = written.slice(Math.max(0, written.search(UNITS))).replace(NOTES, '')
  // Matched anew now that the notes are gone: the 8 of 5-8（共4章） counts only once it stands at the
  // end of the text.
  const tokens = [...own.matchAll(UNITS)]
  const numbers = tokens.map(([, token = '']) => parseUnitNumberToken(token) ?? 1)
  const [start] = numbers
  return start === undefined ? fallback : [start, Math.max(...numbers)]
}

/**
 * Just the start of what is written, and 1 when no chapter can be read.
 */
const chapter = (fields: DraftFields, label: string) => range(fields, label, [1, 1])[0]

/**
 * lastEpisode only ends the default range, 80 for a stage and 10 for a card. It doesn't limit a
 * range that the reply gives.
 */
function ranges(fields: DraftFields, lastEpisode: number) {
  const [sourceChapterStart, sourceChapterEnd] = range(fields, 'SOURCE_RANGE', [1, 1])
  const [targetEpisodeStart, targetEpisodeEnd] = range(fields, 'TARGET_RANGE', [1, lastEpisode])
  return { sourceChapterStart, sourceChapterEnd, targetEpisodeStart, targetEpisodeEnd }
}

/**
 * The name must equal the id, the label or another known name as a whole. Callers pass the leading
 * word, so 局势反转（他识破了） arrives as 局势反转. Anything unknown, such as 高潮, becomes a trigger.
 */
function cardFunctionOf(name: string): AdaptationCardFunction {
  const isNamed = (value: AdaptationCardFunction) =>
    [value, ADAPTATION_CARD_FUNCTION_LABELS[value], ...OTHER_FUNCTION_NAMES[value]].includes(name)
  return ADAPTATION_CARD_FUNCTIONS.find(isNamed) ?? 'trigger'
}

/**
 * Only the id is made up from the position. A missing name or reason stays empty, because the
 * reader below takes that as a sign of an incomplete draft.
 */
const leadOf = (fields: DraftFields, at: number) => ({
  id: text(fields, 'ID') || `lead-${at + 1}`,
  name: text(fields, 'NAME'),
  role: leadingWord(fields.get('ROLE')) || 'other',
  confidence: share(fields, 'CONFIDENCE'),
  reason: text(fields, 'REASON'),
  evidenceRefs: evidenceOf(fields),
})

/**
 * evidenceRefs are plain sentences here, whereas the other records hold references with a chapter
 * and a reason.
 */
const stageOf = (fields: DraftFields, at: number) => ({
  id: text(fields, 'ID') || `stage-${at + 1}`,
  index: number(fields, 'INDEX', at + 1),
  title: text(fields, 'TITLE') || `阶段 ${at + 1}`,
  ...ranges(fields, 80),
  ...texts(fields, 'startState', 'endState', 'goal', 'obstacle', 'personality', 'emotionalNeed'),
  ...texts(fields, 'turningPoint', 'stagePayoff', 'transitionHook'),
  ...events(fields, 'protagonistEvents', 'evidenceRefs'),
})

/**
 * The result and the protagonist's result stand in for each other, and a missing obstacle is taken
 * from the conflict. EVIDENCE_REFS replaces SOURCE_REFS only when that label is absent, not when
 * it is empty. participatingCharacterIds holds what the model wrote, often names.
 */
const cardOf = (fields: DraftFields, at: number) => ({
  id: text(fields, 'ID') || `card-${at + 1}`,
  title: text(fields, 'TITLE') || `剧情卡 ${at + 1}`,
  function: cardFunctionOf(leadingWord(fields.get('FUNCTION'))),
  ...ranges(fields, 10),
  sourceRefs: evidence(fields.get('SOURCE_REFS') ?? fields.get('EVIDENCE_REFS')),
  participatingCharacterIds: nameList(fields.get('CHARACTERS')),
  protagonistRelation: protagonistRelationOf(fields.get('PROTAGONIST_RELATION'), fields.get('PROTAGONIST_ACTION')),
  synopsis: text(fields, 'SYNOPSIS'),
  protagonistAction: text(fields, 'PROTAGONIST_ACTION'),
  protagonistStateChange: text(fields, 'PROTAGONIST_STATE_CHANGE'),
  ...texts(fields, 'stageId', 'protagonistGoal', 'protagonistChoice', 'nextHook', 'conflict', 'emotionalEffect'),
  protagonistObstacle: text(fields, 'PROTAGONIST_OBSTACLE', 'CONFLICT'),
  protagonistResult: text(fields, 'PROTAGONIST_RESULT', 'RESULT'),
  result: text(fields, 'RESULT', 'PROTAGONIST_RESULT'),
  ...events(fields, 'storyBeats'),
  ...lists(fields, 'dependencies', 'dependentCards', 'mergeCandidates'),
})

/**
 * relationshipIds starts empty because ties come in blocks of their own. PERSONAL_TEXTS is shared
 * with the gap filling, so a field added there is also read here.
 */
const characterOf = (fields: DraftFields, at: number) => ({
  id: text(fields, 'ID') || `character-${at + 1}`,
  name: text(fields, 'NAME', 'TITLE') || `角色 ${at + 1}`,
  ...texts(fields, ...PERSONAL_TEXTS),
  ...texts(fields, 'mergeReason', 'dramaticFunction', 'protagonistImpact', 'participationSummary'),
  ...texts(fields, 'mergePlan', 'mergeRisk'),
  stageIds: list(fields.get('STAGE_IDS')),
  aliases: nameList(fields.get('ALIASES')),
  mergeCandidates: nameList(fields.get('MERGE_CANDIDATES')),
  relationshipIds: [],
  firstAppearanceChapter: chapter(fields, 'FIRST_APPEARANCE_CHAPTER'),
  lastAppearanceChapter: chapter(fields, 'LAST_APPEARANCE_CHAPTER'),
  evidenceRefs: evidenceOf(fields),
  mergeConfidence: share(fields, 'MERGE_CONFIDENCE'),
})

/**
 * Both ends may hold a name instead of an id, just as the model wrote it.
 */
const relationshipOf = (fields: DraftFields, at: number) => ({
  id: text(fields, 'ID') || `relationship-${at + 1}`,
  fromCharacterId: text(fields, 'FROM_CHARACTER_ID', 'FROM'),
  toCharacterId: text(fields, 'TO_CHARACTER_ID', 'TO'),
  type: text(fields, 'TYPE') || '关系',
  description: text(fields, 'DESCRIPTION'),
  intensity: number(fields, 'INTENSITY', 50),
  stageIds: list(fields.get('STAGE_IDS')),
  evidenceRefs: evidenceOf(fields),
})

/**
 * The levels need digits: 低 has none and gives 0.
 */
const toneOf = (fields: DraftFields) => ({
  coreTone: text(fields, 'CORE_TONE'),
  ...texts(fields, 'genrePromise', 'audiencePromise'),
  ...texts(fields, 'narrativeVoice', 'pacing', 'conflictTemperature', 'dialogueStyle'),
  humorLevel: number(fields, 'HUMOR_LEVEL', 0),
  romanceLevel: number(fields, 'ROMANCE_LEVEL', 0),
  darknessLevel: number(fields, 'DARKNESS_LEVEL', 0),
  emotionalPalette: nameList(fields.get('EMOTIONAL_PALETTE')),
  ...events(fields, 'mustKeepRules', 'avoidRules', 'deviationWarnings'),
  evidenceRefs: evidenceOf(fields),
})

const bookOf = (fields: DraftFields) => ({
  ...texts(fields, 'wholeBookSummary', 'protagonistArc', 'coverageNote'),
  ...events(fields, 'majorStoryLines', 'keyTurningPoints'),
  evidenceRefs: evidenceOf(fields),
})

interface Reading {
  content: UnknownRecord
  isComplete: boolean
}

/** It says what happens, and what that has to do with the protagonist. */
function isCompleteCard(card: ReturnType<typeof cardOf>): boolean {
  // One of the three is enough. As protagonistResult falls back to RESULT, a plain RESULT line
  // also counts as a tie.
  const tie = card.protagonistAction || card.protagonistResult || card.protagonistStateChange
  return card.synopsis !== '' && (card.protagonistRelation === 'side-branch' || tie !== '')
}

const READERS: Readonly<Record<AdaptationTaskName, (reply: string) => Reading>> = {
  'adaptation-lead-identify'(reply) {
    const candidates = draftBlocks(reply, 'LEAD').map(leadOf)
    // The length is checked because every() holds for an empty list, and a reply without leads
    // would pass as complete.
    const isComplete = candidates.length > 0 && candidates.every(({ name, reason }) => name && reason)
    return { content: { candidates }, isComplete }
  },
  'adaptation-stage-map'(reply) {
    const stages = draftBlocks(reply, 'STAGE').map(stageOf)
    const [toneProfile] = draftBlocks(reply, 'TONE').map(toneOf)
    const [bookUnderstanding] = draftBlocks(reply, 'BOOK_UNDERSTANDING').map(bookOf)
    // Only the first tone and the first book block are used. Without one, its key is left out
    // altogether instead of being set to undefined.
    const content = { stages, ...(toneProfile && { toneProfile }), ...(bookUnderstanding && { bookUnderstanding }) }
    return { content, isComplete: stages.length > 0 }
  },
  'adaptation-plot-cards'(reply) {
    const cards = draftBlocks(reply, 'CARD').map(cardOf)
    return { content: { cards }, isComplete: cards.length > 0 && cards.every(isCompleteCard) }
  },
  'adaptation-character-bible'(reply) {
    const characters = draftBlocks(reply, 'CHARACTER').map(characterOf)
    const relationships = draftBlocks(reply, 'RELATIONSHIP').map(relationshipOf)
    // Relationships are not demanded: people without ties still make a complete draft.
    return { content: { characters, relationships }, isComplete: characters.length > 0 }
  },
  'adaptation-tone-profile'(reply) {
    // With no TONE block the whole reply is read as fields, so a bare 核心基调：冷峻 is enough.
    const profile = toneOf(draftBlocks(reply, 'TONE')[0] ?? parseDraftFields(reply))
    return { content: { profile }, isComplete: Boolean(profile.coreTone) }
  },
}

/** A brace behind the first tag belongs to the text of a block. */
function jsonOf(reply: string): UnknownRecord | undefined {
  // Without a tag this is -1, and the whole reply is searched for JSON. A brace ahead of the tag,
  // as in {整理}, only leads to an attempt: when no object is found, the blocks are read after all.
  const tag = reply.search(TAG)
  if (tag >= 0 && !reply.slice(0, tag).includes('{')) return undefined
  return findJsonObject(reply)
}

export function compileAdaptationDraft(task: AdaptationTaskName, reply: string): AdaptationDraft {
  const marks = { __compiled: true, __rawDraft: reply } as const
  const json = jsonOf(reply)
  // The marks are spread last, so fields of the same names in the model's JSON can't replace them.
  // Such an answer skips the readers and gets none of their defaults.
  if (json) return { ...withoutLeftOut(json), ...marks }
  const { content, isComplete } = READERS[task](reply)
  return { ...content, ...marks, __partial: !isComplete }
}

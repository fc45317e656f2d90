import { nearestWithin } from '@shared/ai/context-budget'
import { NORMAL_PHYSICAL_STATE } from './characters'
import type {
  CharacterState,
  CountdownClock,
  ForeshadowingState,
  RelationshipState,
  StoryStateContext,
  TimelineEntry,
  WorldRule,
} from './types'

export const MAX_SHOWN_THREADS = 15
/** Of each list. A long book has hundreds of characters, and thousands of ties. */
const MAX_SECTION_LENGTH = 15_000

const tagged = (label: string, value: string) => (value ? `${label}[${value}]` : '')

function characterLine(state: CharacterState): string {
  return [
    `${state.characterId}: 位置[${state.location || '未知'}]`,
    tagged('身体', state.physicalState === NORMAL_PHYSICAL_STATE ? '' : state.physicalState),
    tagged('心理', state.mentalState),
    tagged('阶段', state.arcStage),
    tagged('能力', state.powerLevel),
    tagged('持有', state.inventory.join('、')),
    tagged('目标', state.goals.join('、')),
  ]
    .filter(Boolean)
    .join(', ')
}

type NameChapter = (place: number) => string

const threadLine = (nameOf: NameChapter) => (thread: ForeshadowingState) => {
  const reveal = thread.payoffChapter ? `预定第${thread.payoffChapter}章揭示` : '揭示时间待定'
  const progress = `${nameOf(thread.plantedChapter)}埋设, 已释放${thread.clues.length}条线索, ${reveal}`
  return `${thread.foreshadowingId}[${thread.status}]: ${thread.description} (${progress})`
}

const relationshipLine = ({ participantA, participantB, currentStatus, tensionPoints }: RelationshipState) =>
  `${participantA} ↔ ${participantB}: ${currentStatus}${tagged(', 矛盾', tensionPoints.join('/'))}`

const timelineLine =
  (nameOf: NameChapter) =>
  ({ chapterIndex, storyDate, events }: TimelineEntry) =>
    `${nameOf(chapterIndex)}${tagged('', storyDate)}: ${events.join('; ')}`

/** A chapter may have told nothing that the timeline keeps. */
const tellsSomething = ({ storyDate, events }: TimelineEntry) => storyDate !== '' || events.length > 0

const ruleLine =
  (nameOf: NameChapter) =>
  ({ ruleContent, establishedChapter }: WorldRule) =>
    `${ruleContent} (${nameOf(establishedChapter)}确立)`

const clockLine = ({ urgency, eventDescription, deadlineChapter }: CountdownClock) =>
  `[${urgency}] ${eventDescription} (${deadlineChapter ? `截止第${deadlineChapter}章` : '无明确截止'})`

const section = (heading: string, lines: string[]) =>
  lines.length
    ? [`### ${heading}`, ...nearestWithin(lines, 0, MAX_SECTION_LENGTH).map((line) => `- ${line}`)].join('\n')
    : ''

/** The author's text holds over what was read in an earlier one. */
function rewrittenNote(
  { characterStates, recentTimeline, untoldChapters }: StoryStateContext,
  nameOf: NameChapter,
): string {
  const told = new Set([...characterStates, ...recentTimeline].map(({ chapterIndex }) => chapterIndex))
  const rewritten = untoldChapters.filter((chapter) => told.has(chapter))
  return rewritten.length
    ? `（${rewritten.map(nameOf).join('、')}的正文在记录之后改写过，与记录不一致时以正文为准。）`
    : ''
}

/** Empty when nothing is known yet. */
export function formatStoryStateForPrompt(state: StoryStateContext): string {
  const threads = state.activeForeshadowing
  const nameOf = (place: number) =>
    state.chapterTitles[place - 1] ? `《${state.chapterTitles[place - 1]}》` : `第${place}章`
  return [
    rewrittenNote(state, nameOf),
    section('角色当前状态', state.characterStates.map(characterLine)),
    section(`活跃伏笔 (${threads.length}条)`, threads.slice(0, MAX_SHOWN_THREADS).map(threadLine(nameOf))),
    section('关系网络', state.relationships.map(relationshipLine)),
    section('近期时间线', state.recentTimeline.filter(tellsSomething).map(timelineLine(nameOf))),
    section('世界规则', state.worldRules.map(ruleLine(nameOf))),
    section('倒计时事件', state.activeClocks.map(clockLine)),
  ]
    .filter(Boolean)
    .join('\n\n')
}

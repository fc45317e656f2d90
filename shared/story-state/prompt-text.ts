import { highestFirst, highestWithin, nearestWithin, roomIn } from '@shared/ai/context-budget'
import { TELLS, type Telling } from '@shared/ai/nearness'
import { blocks, lines } from '@shared/ai/prompt-layout'
import { createAsideTests } from '@shared/text/unit-names'
import { recordList } from '@shared/values'
import { NORMAL_STATE } from './characters'
import type {
  CountdownClock,
  ForeshadowingState,
  PresentState,
  RelationshipState,
  StoryStateContext,
  TimelineEntry,
  Told,
  WorldRule,
} from './types'

export const MAX_SHOWN_THREADS = 15

interface Rooms {
  threads: number
  /** In characters, of one list in a line: what somebody holds, wants or resents. */
  lists: readonly number[]
  /** Of each section on an ordinary line. A long book has hundreds of characters, and thousands of ties. */
  section: number
}

const FOR_WRITING: Rooms = { threads: MAX_SHOWN_THREADS, lists: [200, 60, 20], section: 6000 }
/** What a reading is not shown it can't take back. */
const FOR_READING: Rooms = { threads: Number.POSITIVE_INFINITY, lists: [600, 200, 60], section: 30_000 }

const tagged = (label: string, value: string) => (value ? `${label}[${value}]` : '')
const unlessNormal = (state: string) => (state === NORMAL_STATE ? '' : state)

/** The newest entries, and how many there are if these are not all. */
function listed(label: string, entries: readonly string[], mark: string, room: number): string {
  const newest: string[] = []
  let left = room
  for (const entry of entries.toReversed()) {
    left -= entry.length + mark.length
    if (left < 0 && newest.length > 0) break
    newest.unshift(entry)
  }
  return tagged(label, newest.join(mark)) + (newest.length < entries.length ? `等${entries.length}项` : '')
}

/** Models copy what stands beside a name into the name, so this stands at the end of a line. */
type TellAge = (chapter: number | null) => string

type NameChapter = (place: number) => string

/** Most edits change nothing about him, so this is no doubt. */
const bodyNote = ({ bodyToldIn }: PresentState, nameOf: NameChapter) =>
  bodyToldIn ? `（身体出自${nameOf(bodyToldIn)}，以那里改过的句子为准）` : ''

const characterLine = (ageOf: TellAge, nameOf: NameChapter) => (state: PresentState, room: number) =>
  [
    `${state.characterId}: 位置[${state.location || '未知'}]`,
    tagged('身体', unlessNormal(state.physicalState)) + bodyNote(state, nameOf),
    tagged('心理', unlessNormal(state.mentalState)),
    tagged('阶段', state.arcStage),
    tagged('能力', state.powerLevel),
    listed('持有', state.inventory, '、', room),
    listed('目标', state.goals, '、', room),
  ]
    .filter(Boolean)
    .join(', ') + ageOf(state.chapterIndex)

const rewrittenNote = ({ rewrittenIn }: Told, nameOf: NameChapter) =>
  rewrittenIn ? `（据改写前的${nameOf(rewrittenIn)}，未必仍然如此）` : ''

const threadLine = (nameOf: NameChapter) => (thread: ForeshadowingState) => {
  const reveal = thread.payoffChapter ? `预定第${thread.payoffChapter}章揭示` : '揭示时间待定'
  const progress = `${nameOf(thread.plantedChapter)}埋设, 已释放${thread.clues.length}条线索, ${reveal}`
  return `${thread.title || thread.foreshadowingId}[${thread.status}]: ${thread.description} (${progress})`
}

const authorThreadLine = ({ title, description }: { title: string; description: string }) => `${title}: ${description}`

const disguiseNote = ({ disguises = [] }: RelationshipState) =>
  disguises.map(({ name, person }) => `（“${name}”就是${person}；正文没有写明已经知情的人，都不知道）`).join('')

const relationshipLine = (ageOf: TellAge) => (tie: RelationshipState, room: number) =>
  `${tie.participantA} ↔ ${tie.participantB}: ` +
  [tie.currentStatus, listed('矛盾', tie.tensionPoints, '/', room)].filter(Boolean).join(', ') +
  `${ageOf(tie.lastInteractionChapter)}${disguiseNote(tie)}`

const timelineLine =
  (nameOf: NameChapter) =>
  ({ chapterIndex, storyDate, events }: TimelineEntry) =>
    `${nameOf(chapterIndex)}${tagged('', storyDate)}: ${events.join('; ')}`

/** A chapter may have told of two people, but not how they stand. */
const tellsOfTie = ({ currentStatus, tensionPoints, disguises = [] }: RelationshipState) =>
  currentStatus !== '' || tensionPoints.length + disguises.length > 0

/** A chapter may have told nothing that the timeline keeps. */
const tellsSomething = ({ storyDate, events }: TimelineEntry) => storyDate !== '' || events.length > 0

const ruleLine =
  (nameOf: NameChapter) =>
  ({ ruleContent, establishedChapter }: WorldRule) =>
    `${ruleContent} (${nameOf(establishedChapter)}确立)`

const clockLine = ({ urgency, eventDescription, deadlineChapter }: CountdownClock) =>
  `[${urgency}] ${eventDescription} (${deadlineChapter ? `截止第${deadlineChapter}章` : '无明确截止'})`

/** Lists are shortened before anybody is left out. */
function sectionIn({ lists, section: onOrdinaryLine }: Rooms, nameOf: NameChapter, contextWindow?: number) {
  const section = roomIn(contextWindow, onOrdinaryLine)
  return <Entry extends Told>(
    heading: string,
    entries: readonly Entry[],
    lineOf: (entry: Entry, room: number) => string,
  ): string => {
    if (entries.length === 0) return ''
    const shorter = lists.map((room) =>
      entries.map((entry) => `- ${lineOf(entry, room)}${rewrittenNote(entry, nameOf)}`),
    )
    const fitting = shorter.find((lines) => lines.join('\n').length <= section)
    return [`### ${heading}`, ...(fitting ?? nearestWithin(shorter.at(-1) ?? [], 0, section))].join('\n')
  }
}

/** 《第21章》至《第59章》 for all between them. */
export function nameRanges(places: readonly number[], nameOf: NameChapter): string {
  const starts = places.filter((place) => !places.includes(place - 1))
  const ends = places.filter((place) => !places.includes(place + 1))
  return starts
    .map((start, index) => [start, ends[index] ?? start])
    .map(([start = 0, end = 0]) => (start === end ? nameOf(start) : `${nameOf(start)}至${nameOf(end)}`))
    .join('、')
}

/** Chapters that nobody has read, behind what is known: whatever stands here may have changed in them. */
function findGap({ characterStates, relationships, untoldChapters, chapterTitles }: StoryStateContext): number[] {
  const told = [
    ...characterStates.map(({ chapterIndex }) => chapterIndex),
    ...relationships.map(({ lastInteractionChapter }) => lastInteractionChapter ?? 0),
  ].filter((chapter) => chapter > 0)
  const oldest = told.reduce((first, chapter) => Math.min(first, chapter), Number.POSITIVE_INFINITY)
  const { isNotice } = createAsideTests(chapterTitles)
  const unread = untoldChapters.filter(({ place, reason }) => reason === 'unread' && place > oldest)
  return unread.flatMap(({ place }) => (isNotice(chapterTitles[place - 1] ?? '') ? [] : place))
}

const gapNote = (gap: readonly number[], nameOf: NameChapter) =>
  gap.length > 0 &&
  `（${nameRanges(gap, nameOf)}的内容没有记录。标着“截至”的是在那以前的状态，可能早已改变，以正文为准。）`

/** In characters, of the latest edits, and again of earlier ones. Of the others it is said that there are some. */
const EDITS = 1500

type PlacedEdit = readonly [place: number, text: string]

/** A correction speaks of what is repeated of its chapter, first of all of a wound or death. Most polishing doesn't. */
function nearnessToRepeated({ characterStates, untoldChapters }: StoryStateContext) {
  const repeated = new Map(untoldChapters.map((chapter) => [chapter.place, JSON.stringify(chapter.repeated)]))
  return ([place, text]: PlacedEdit) => {
    const isOfBody = characterStates.some((one) => one.bodyToldIn === place && text.includes(one.characterId))
    const pairs = Array.from(text, (_, at) => text.slice(at, at + 2))
    return Number(isOfBody) + pairs.filter((pair) => repeated.get(place)?.includes(pair)).length / text.length
  }
}

/** What is gone says something else without the sentence that has come in its place. */
const withWhatCame = (edits: readonly string[]): string[] => edits.join('\n').match(/(?:（删去：.*\n)?.+/g) ?? []

/** The author's text holds over what was read in an earlier one. */
export function rewritingNote(state: StoryStateContext, contextWindow?: number): string {
  const nameOf = chapterNames(state)
  // Less holds no paragraph that its author has corrected.
  const room = Math.max(EDITS / 3, roomIn(contextWindow, EDITS))
  const changed = state.untoldChapters.filter(({ reason }) => reason === 'rewritten' || reason === 'edited')
  const edits = changed.flatMap(({ place, edits = [] }) => withWhatCame(edits).map((text): PlacedEdit => [place, text]))
  const latest = nearestWithin(edits, edits.length, room)
  const earlier = edits.filter((edit) => !latest.includes(edit))
  const nearest = highestWithin(earlier, nearnessToRepeated(state), room)
  const left = new Set(earlier.flatMap((edit) => (nearest.includes(edit) ? [] : edit[0])))
  const rewritten = changed.filter(({ place, edits }) => !edits || left.has(place)).map(({ place }) => place)
  const told = [...nearest, ...latest].map(([place, text], at, all) =>
    (place === all[at - 1]?.[0] ? text : nameOf(place) + text).replace('\n', '……'),
  )
  return lines(
    rewritten.length > 0 && `（${nameRanges(rewritten, nameOf)}的正文在记录之后改写过，与记录不一致时以正文为准。）`,
    told.length > 0 && `（记录之后改过几句，与记录不一致时以这几句为准：${told.join('……')}）`,
  )
}

function narratorNote(narrator: string | undefined, isForReading: boolean): string {
  if (!narrator) return ''
  return isForReading
    ? `（本章叙述里的“我”是${narrator}，记录时写这个名字，不写“我”。）`
    : `（前文是第一人称，叙述里的“我”是${narrator}。）`
}

const chapterNames =
  ({ chapterTitles }: StoryStateContext): NameChapter =>
  (place) =>
    chapterTitles[place - 1] ? `《${chapterTitles[place - 1]}》` : `第${place}章`

/** Empty when nothing is known yet. */
export function formatStoryStateForPrompt(
  state: StoryStateContext,
  isForReading = false,
  contextWindow?: number,
): string {
  const rooms = isForReading ? FOR_READING : FOR_WRITING
  const threads = state.activeForeshadowing
  const nameOf = chapterNames(state)
  const section = sectionIn(rooms, nameOf, contextWindow)
  const gap = findGap(state)
  const lastUnread = gap.at(-1) ?? 0
  const ageOf: TellAge = (chapter) => (chapter && chapter < lastUnread ? `（截至${nameOf(chapter)}）` : '')
  return blocks(
    narratorNote(state.narrator, isForReading),
    lines(gapNote(gap, nameOf), rewritingNote(state, contextWindow)),
    section('角色当前状态', state.characterStates, characterLine(ageOf, nameOf)),
    section(`活跃伏笔 (${threads.length}条)`, threads.slice(0, rooms.threads), threadLine(nameOf)),
    isForReading && section('作者的线索 (标题就是编号)', state.authorThreads ?? [], authorThreadLine),
    section('关系网络', state.relationships.filter(tellsOfTie), relationshipLine(ageOf)),
    section('近期时间线', state.recentTimeline.filter(tellsSomething), timelineLine(nameOf)),
    section('世界规则', state.worldRules, ruleLine(nameOf)),
    section('倒计时事件', state.activeClocks, clockLine),
  )
}

/** In tokens. A plan tells no more of the state than a small line has room for. */
const WINDOW_OF_PLANS = 32_000

/** For whoever plans on, and may name anybody: of the people, those who are dead or hurt. */
export function formatStateForPlans(state: StoryStateContext): string {
  const characterStates = state.characterStates.filter(({ physicalState }) => unlessNormal(physicalState))
  return formatStoryStateForPrompt({ ...state, characterStates }, false, WINDOW_OF_PLANS)
}

/** In characters, of each who is named, and of each thread. */
const FORMER_WOUNDS = 100
const CLUES = 300

interface Asked {
  telling: Telling
  plan: string
  /** Whose cards the request prints. They tell nothing of a death. */
  cards: readonly string[]
}

/**
 * What is recorded of whatever a plan speaks of, the most telling first: where a thread stands, who knows of it, has it or has
 * promised it. Before it, who of those concerned is dead or hurt. `threads` are those told there.
 */
export function recordsTelling(
  state: StoryStateContext,
  { telling, plan, cards }: Asked,
  characters: number,
): { records: string[]; threads: ForeshadowingState[] } {
  const nameOf = chapterNames(state)
  const threads = state.activeForeshadowing.map((thread) => {
    const clues = recordList(thread.clues).map(({ chapter, clue }) => `${nameOf(Number(chapter))}：${clue}`)
    const steps = listed('线索', clues, '；', CLUES) + rewrittenNote(thread, nameOf)
    return {
      thread,
      told: telling([thread.knownBy, thread.description, ...clues].join('\n')),
      text: `未收的伏笔：${thread.title || thread.description}（${nameOf(thread.plantedChapter)}埋下）${steps}`,
    }
  })
  const people = state.characterStates.flatMap((one) => {
    const { characterId, knowledge, rewrittenKnowledge = {}, inventory, goals } = one
    const tell = (label: string, entry: string, told: Told) => {
      const text = `${characterId}${label}：${entry}`
      return { thread: undefined, told: telling(text), text: text + rewrittenNote(told, nameOf) }
    }
    return [
      ...knowledge.map((entry) => tell('知道', entry, { rewrittenIn: rewrittenKnowledge[entry] })),
      ...inventory.map((entry) => tell('持有', entry, one)),
      ...goals.map((entry) => tell('要做的事', entry, one)),
    ]
  })
  let room = characters
  const found = highestFirst([...threads, ...people], ({ told }) => told).filter(
    ({ told, text }) => told >= TELLS && (room -= text.length) >= 0,
  )
  const records = found.map(({ text }) => text)
  const concerned = [plan, ...cards, ...records].join('\n')
  const hurt = state.characterStates.flatMap((one) => {
    const { characterId, chapterIndex, physicalState, formerWounds } = one
    const source = bodyNote(one, nameOf) || `（${nameOf(chapterIndex)}）`
    const now = unlessNormal(physicalState) && physicalState + source + rewrittenNote(one, nameOf)
    const healed = plan.includes(characterId) ? formerWounds.filter((wound) => !physicalState.includes(wound)) : []
    const former = listed('以前有过', healed, '、', FORMER_WOUNDS)
    const told = [now, former].filter(Boolean).join('；')
    return told && concerned.includes(characterId) ? `${characterId}的身体：${told}` : []
  })
  return { records: [...hurt, ...records], threads: found.flatMap(({ thread }) => thread ?? []) }
}

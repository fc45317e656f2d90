import type { SqliteDatabase } from '@main/support/sqlite'
import { type CastMember, readCast } from '@main/workspace/cast'
import { readStoredChapterBody } from '@main/workspace/chapters'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { highestFirst } from '@shared/ai/context-budget'
import { toldSummary } from '@shared/chapters/outline-summary'
import { createPeopleReader } from '@shared/episodes/people-in'
import { NORMAL_STATE } from '@shared/story-state/characters'
import { MAX_SHOWN_THREADS } from '@shared/story-state/prompt-text'
import type {
  CountdownClock,
  ForeshadowingState,
  PresentState,
  RelationshipState,
  StoryStateContext,
  TimelineEntry,
  WorldRule,
} from '@shared/story-state/types'
import { BESIDE_PLAN, endingBeside } from '@shared/text/author-note'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, cutText, finiteNumber, type UnknownRecord } from '@shared/values'
import { threadsAt } from './closed-threads'
import { findUntoldChapters, followChapters, readChapterTitles } from './follow-chapters'
import { createNameReader, followNames } from './follow-names'
import { knownRelationships, relationshipAfter, stepsThatHold, toldStatus } from './relationships'
import { createRewrittenMarks } from './rewritten'
import { storedList, storedTexts } from './rows'

const RECENT_TIMELINE_LENGTH = 5
/** Before the chapter, or in its earlier draft if later chapters go on from it. */
const IS_PLANTED = `(planted_chapter < ? OR planted_chapter = ? AND EXISTS (
  SELECT 1 FROM json_each(iif(json_valid(clues_json), clues_json, '[]')) WHERE value ->> 'chapter' <> ?))`
const AFTER_THE_LAST_CHAPTER = Number.MAX_SAFE_INTEGER

const optionalChapter = (cell: unknown) => finiteNumber(cell) ?? null

const toCharacterState = (row: Row): PresentState => ({
  characterId: cellText(row.character_id),
  chapterIndex: Number(row.chapter_index),
  location: cellText(row.location),
  physicalState: cellText(row.physical_state, NORMAL_STATE),
  mentalState: cellText(row.mental_state),
  arcStage: cellText(row.arc_stage),
  powerLevel: cellText(row.power_level),
  knowledge: storedTexts(row.knowledge_json),
  inventory: storedTexts(row.inventory_json),
  goals: storedTexts(row.goals_json),
  formerWounds: storedTexts(row.wounds_json),
})

const toThread = (row: Row): ForeshadowingState => ({
  foreshadowingId: cellText(row.foreshadowing_id),
  type: cellText(row.type),
  description: cellText(row.description),
  status: cellText(row.status),
  plantedChapter: Number(row.planted_chapter),
  plantedMethod: cellText(row.planted_method),
  payoffChapter: optionalChapter(row.payoff_chapter),
  resolvedChapter: optionalChapter(row.resolved_chapter),
  clues: storedList(row.clues_json),
  connections: storedList(row.connections_json),
})

const toRelationship = (row: Row): RelationshipState => ({
  relationshipId: cellText(row.relationship_id),
  participantA: cellText(row.participant_a),
  participantB: cellText(row.participant_b),
  currentStatus: cellText(row.current_status),
  tensionPoints: storedTexts(row.tension_points_json),
  trajectory: cellText(row.trajectory),
  lastInteractionChapter: optionalChapter(row.last_interaction_chapter),
})

const toTimelineEntry = (row: Row): TimelineEntry => ({
  chapterIndex: Number(row.chapter_index),
  storyDate: cellText(row.story_date),
  events: storedTexts(row.events_json),
  worldStateChanges: storedTexts(row.world_state_changes_json),
})

const toWorldRule = (row: Row): WorldRule => ({
  ruleId: cellText(row.rule_id),
  ruleContent: cellText(row.rule_content),
  establishedChapter: Number(row.established_chapter),
  exceptions: storedTexts(row.exceptions_json),
  mustComply: Boolean(row.must_comply),
})

const toClock = (row: Row): CountdownClock => ({
  clockId: cellText(row.clock_id),
  eventDescription: cellText(row.event_description),
  deadlineChapter: optionalChapter(row.deadline_chapter),
  status: cellText(row.status),
  urgency: cellText(row.urgency, 'medium'),
})

/** Chapters that nobody has summed up, with what was read of their texts as they are. Beside a plot, else how they end. */
export function withEvents(db: SqliteDatabase, projectId: string, chapters: UnknownRecord[], state: StoryStateContext) {
  // A few edits are told with the state.
  const rewritten = new Set<unknown>(state.untoldChapters.map(({ place, reason }) => reason === 'rewritten' && place))
  const read = statement(db, 'SELECT * FROM story_timeline WHERE project_id = ?').all(projectId)
  const told = new Map(read.map((row) => [row.chapter_id, row]))
  return chapters.map((chapter) => {
    const id = cellText(chapter.id)
    const { chapter_index, events_json } = told.get(id) ?? {}
    const events = rewritten.has(chapter_index) ? '' : storedTexts(events_json).join('；')
    if (!chapter.summary) return { ...chapter, summary: events }
    if (!chapter.isPlan) return chapter
    const text = getPlainTextFromEditorContent(readStoredChapterBody(db, projectId, id))
    const outcome = events ? `（正文里：${cutText(events, BESIDE_PLAN, '…')}）` : endingBeside(text)
    return { ...chapter, summary: toldSummary(chapter) + outcome, isPlan: false }
  })
}

/** Each character as the last chapter before `beforeChapter` that names it has left it. */
export function getLatestCharacterStates(db: SqliteDatabase, projectId: string, beforeChapter: number): PresentState[] {
  const sql = `
    SELECT state.*, (
      SELECT json_group_array(physical_state) FROM (
        SELECT physical_state FROM story_character_state AS past
        WHERE past.project_id = state.project_id AND past.character_id = state.character_id
          AND past.chapter_index < state.chapter_index AND physical_state NOT IN ('', '${NORMAL_STATE}', state.physical_state)
        GROUP BY physical_state ORDER BY COUNT(*), MAX(past.chapter_index))
    ) AS wounds_json FROM story_character_state AS state JOIN (
      SELECT project_id, character_id, MAX(chapter_index) AS chapter_index FROM story_character_state
      WHERE project_id = ? AND chapter_index < ? GROUP BY character_id
    ) USING (project_id, character_id, chapter_index) ORDER BY state.rowid`
  return statement(db, sql).all(projectId, beforeChapter).map(toCharacterState)
}

const chapterOfClue = (clue: unknown) => finiteNumber(asRecord(clue).chapter) ?? 0

/** A thread as the chapters before this one have left it. */
function threadBefore(thread: ForeshadowingState, chapter: number): ForeshadowingState {
  const clues = thread.clues.filter((clue) => chapterOfClue(clue) < chapter)
  return { ...thread, clues, status: clues.length > 0 ? 'advanced' : 'active', resolvedChapter: null }
}

const lastTouched = ({ plantedChapter, clues }: ForeshadowingState) =>
  Math.max(plantedChapter, ...clues.map(chapterOfClue))

/** Whom the plan of a chapter names comes first, then who was last seen; without a plan, the first of the given ones. */
function createNearness(
  places: ReadonlyMap<string, number>,
  cast: readonly CastMember[],
  states: readonly PresentState[],
  plan: string,
): (...people: string[]) => number {
  if (places.size === 0) return () => 0
  const spoken = new Set(createPeopleReader(cast)(plan))
  const named = cast.filter(({ id }) => spoken.has(id)).map(({ name }) => [name, 0] as const)
  const near = plan ? new Map(named) : places
  const lastSeen = new Map(states.map(({ characterId, chapterIndex }) => [characterId, chapterIndex]))
  const lastChapter = Math.max(0, ...lastSeen.values())
  const distanceOf = (name: string) => near.get(name) ?? places.size + lastChapter - (lastSeen.get(name) ?? 0)
  return (...people) => people.reduce((sum, name) => sum - distanceOf(name), 0)
}

/**
 * No names stand for all characters. Nobody can name those without a card: a dead one must not come back. `beforeChapter`
 * holds back what that chapter and later ones have told. Whoever writes it goes on with the latest threads; the book as a
 * whole is asked for those that wait longest.
 */
export function buildStoryStateContext(
  db: SqliteDatabase,
  projectId: string,
  involvedCharacterIds: readonly string[] = [],
  beforeChapter = AFTER_THE_LAST_CHAPTER,
  plan = '',
): StoryStateContext {
  followChapters(db, projectId)
  followNames(db, projectId)
  const select = (table: string, rest: string, ...values: number[]) =>
    statement(db, `SELECT * FROM ${table} WHERE project_id = ? ${rest}`).all(projectId, ...values)
  const states = getLatestCharacterStates(db, projectId, beforeChapter)
  const places = new Map(involvedCharacterIds.map((name, index) => [name, index]))
  const cast = places.size > 0 ? readCast(db, projectId) : []
  const untoldChapters = findUntoldChapters(db, projectId).filter(({ place }) => place < beforeChapter)
  const { mark, markStates } = createRewrittenMarks(db, projectId, untoldChapters)
  const leftOut = new Set(cast.flatMap(({ name }) => (places.has(name) ? [] : name)))
  const isInvolved = (name: string) => !leftOut.has(name)

  const nearness = createNearness(places, cast, states, plan)

  const openThreads = `AND (status IN ('active', 'advanced') OR resolved_chapter >= ?) AND ${IS_PLANTED}
    ORDER BY planted_chapter, rowid`
  const own = threadsAt(db, projectId, beforeChapter)
  const threads = select('story_foreshadowing', openThreads, ...Array<number>(4).fill(beforeChapter)).map(toThread)
  const lastChapters = 'AND chapter_index < ? ORDER BY chapter_index DESC LIMIT ?'
  const isCut = beforeChapter < AFTER_THE_LAST_CHAPTER && threads.length > MAX_SHOWN_THREADS
  const { selfOf } = createNameReader(db, projectId)
  const relationships = knownRelationships(select('story_relationships', 'ORDER BY rowid'), selfOf).flatMap(
    ({ row, selves, steps, isJoined }) => {
      const told = steps.filter(({ chapter }) => chapter < beforeChapter)
      const people = selves.map(({ person }) => person)
      if (told.length === 0 || !people.some(isInvolved)) return []
      const after = isJoined || told.length < steps.length ? relationshipAfter(told) : {}
      const [participant_a, participant_b] = selves.map(({ name }) => name)
      const disguises = selves.filter(({ name, person }) => name !== person)
      const present = toRelationship({ ...row, ...after, participant_a, participant_b })
      const tie = { ...present, currentStatus: toldStatus(told), ...(disguises.length > 0 && { disguises }) }
      const holding = stepsThatHold(told, tie).map(({ chapter }) => chapter)
      return { people, tie: mark(tie, holding) }
    },
  )
  return {
    characterStates: highestFirst(
      markStates(states.filter(({ characterId }) => isInvolved(characterId))),
      ({ characterId }) => nearness(characterId),
    ),
    activeForeshadowing: highestFirst(
      threads
        .map((thread) => ({ ...threadBefore(thread, beforeChapter), ...own.told.get(thread.foreshadowingId) }))
        .map((thread) => mark(thread, [thread.plantedChapter, ...thread.clues.map(chapterOfClue)])),
      (thread) => (isCut ? lastTouched(thread) : 0),
    ),
    relationships: highestFirst(relationships, ({ people }) => nearness(...people)).map(({ tie }) => tie),
    recentTimeline: select('story_timeline', lastChapters, beforeChapter, RECENT_TIMELINE_LENGTH)
      .map(toTimelineEntry)
      .map((entry) => mark(entry, [entry.chapterIndex]))
      .reverse(),
    worldRules: select('story_world_rules', 'ORDER BY established_chapter, rowid')
      .map(toWorldRule)
      .map((rule) => mark(rule, [rule.establishedChapter])),
    activeClocks: select('story_countdown_clocks', "AND status = 'active' ORDER BY rowid").map(toClock),
    authorThreads: own.untold.filter(({ names }) => !threads.some((one) => names.includes(one.foreshadowingId))),
    untoldChapters,
    chapterTitles: readChapterTitles(db, projectId),
  }
}

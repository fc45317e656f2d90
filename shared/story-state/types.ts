export interface CharacterState {
  /** The character's name. */
  characterId: string
  chapterIndex: number
  location: string
  physicalState: string
  mentalState: string
  arcStage: string
  powerLevel: string
  knowledge: string[]
  inventory: string[]
  goals: string[]
}

export interface PresentState extends CharacterState {
  /** What earlier chapters have told of the body, the most lasting last. A reading may report a new wound alone, and the eye stays blind. */
  formerWounds: string[]
  /** What he knows from chapters that have another text by now, each with the chapter's place. */
  rewrittenKnowledge?: Record<string, number>
  /** The chapter that has told of his wound or death, if it has other sentences by now. */
  bodyToldIn?: number
}

export interface ForeshadowingState {
  foreshadowingId: string
  /** Of the author's own, whose description is his word, and maybe told in no chapter. Blank once he has deleted it. */
  title?: string
  type: string
  description: string
  /** Of the author's own, its names and what its record says: so plans may speak of it. It is told nobody. */
  knownBy?: string
  status: string
  plantedChapter: number
  plantedMethod: string
  payoffChapter: number | null
  resolvedChapter: number | null
  clues: unknown[]
  connections: unknown[]
}

export interface RelationshipState {
  relationshipId: string
  /** 鬼医 where she is known by that name only, which is told apart from what 沈青禾 is to the same person. */
  participantA: string
  participantB: string
  disguises?: { name: string; person: string }[]
  currentStatus: string
  tensionPoints: string[]
  trajectory: string
  lastInteractionChapter: number | null
}

export interface TimelineEntry {
  chapterIndex: number
  storyDate: string
  events: string[]
  worldStateChanges: string[]
}

export interface WorldRule {
  ruleId: string
  ruleContent: string
  establishedChapter: number
  exceptions: string[]
  mustComply: boolean
}

export interface CountdownClock {
  clockId: string
  eventDescription: string
  deadlineChapter: number | null
  status: string
  urgency: string
}

/** A chapter whose present text the state has not heard, or not whole. */
export interface UntoldChapter {
  place: number
  /** `unread` never was, `rewritten` has another text since, `edited` other sentences; of one that is `due`, all that is known holds. */
  reason: 'unread' | 'rewritten' | 'edited' | 'due'
  /** The sentences, which tell more than a doubt about everything that was read there. */
  edits?: string[]
  /** What the state repeats of a chapter with edits. */
  repeated?: unknown[]
}

/** What chapters have told of one thing. */
export type Told<Record = object> = Record & {
  /** The place of a chapter whose words still stand there, though it has another text by now. */
  rewrittenIn?: number
}

/** Where the story stands after the chapters written so far. */
export interface StoryStateContext {
  characterStates: Told<PresentState>[]
  activeForeshadowing: Told<ForeshadowingState>[]
  relationships: Told<RelationshipState>[]
  recentTimeline: Told<TimelineEntry>[]
  worldRules: Told<WorldRule>[]
  activeClocks: Told<CountdownClock>[]
  /** Open in 剧情线索, and in no record yet. Only a reading is shown them: requests have them from the page. */
  authorThreads?: Told<{ title: string; description: string }>[]
  untoldChapters: UntoldChapter[]
  /** Who 我 is where the story is told in the first person. */
  narrator?: string
  /** By their places. Records keep places, and a prologue moves them away from the numbers that an author uses. */
  chapterTitles: string[]
}

export interface StateViolation {
  type: 'item_not_owned' | 'rule_violation' | 'state_conflict'
  severity: 'warning' | 'error'
  message: string
}

export interface PostGenerationIssue {
  stage: 'state-delta' | 'pipeline' | 'vector-index'
  severity: 'warning' | 'error'
  message: string
  detail: string
}

interface ChapterReport {
  projectId: string
  chapterId: string
  chapterIndex: number
  generatedAt: string
}

export interface ChapterStateWarningsReport extends ChapterReport {
  violations: StateViolation[]
}

/** An empty list clears the chapter's earlier issues. */
export interface PostGenerationIssuesReport extends ChapterReport {
  issues: PostGenerationIssue[]
}

export interface StateBackfillProgress {
  projectId: string
  current: number
  total: number
  /** Empty at the end. */
  chapterId: string
  chapterTitle: string
  /** `done` also when it was stopped or has failed. */
  phase: 'extracting' | 'applying' | 'done'
  /** Why it waits, if it does. */
  notice?: string
}

export interface StateBackfillResult {
  totalChapters: number
  processedChapters: number
  skipped: number
  /** Which of those have failed, and why. */
  reason?: string
}

/** As the panel reads it. */
export interface ProjectStoryState extends StoryStateContext {
  /** Where the back-fill stands that is running. */
  backfill?: StateBackfillProgress
}

/** By which the page stops it. */
export const stateBackfillTaskId = (projectId: string) => `state-backfill:${projectId}`

export const BACKFILL_RUNNING = '上一次状态补录还在进行中，请稍候。'

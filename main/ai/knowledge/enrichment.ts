// Lays the story's state and related passages into the context of a task, before its prompt is built.

import type { KnowledgePort } from '@main/ports/knowledge'
import { isSameThread, withClosings, withoutClosed } from '@main/story-state/closed-threads'
import { narratorNear } from '@main/story-state/narrator'
import { buildStoryStateContext, withEvents } from '@main/story-state/read'
import type { OpenDatabase } from '@main/story-state/save'
import type { SqliteDatabase } from '@main/support/sqlite'
import { MAX_TOLD_CHARACTERS } from '@shared/ai/context-budget'
import { lines } from '@shared/ai/prompt-layout'
import { DRAFT_TASKS } from '@shared/ai/task-kinds'
import type { PassagesAsked } from '@shared/ai/tasks/common'
import type { AiTaskContext, AiTaskPayload } from '@shared/ai/types'
import { isTicked, withoutUnticked } from '@shared/assistant/context-modules'
import { extractCharacterIds } from '@shared/story-state/characters'
import { formatStateForPlans, formatStoryStateForPrompt, rewritingNote } from '@shared/story-state/prompt-text'
import type { ForeshadowingState, StoryStateContext } from '@shared/story-state/types'
import { asRecord, finiteNumber, isOneOf, recordList, scalarTextList, trimmedList, trimmedText } from '@shared/values'
import type { EmbedTexts } from './embeddings'
import { notedQuotes, passagesAbout } from './passages'
import { formatSemanticSegmentsForPrompt, retrieveSemanticSegments } from './semantic-search'

const HYBRID_RETRIEVAL_TASKS = [
  ...DRAFT_TASKS,
  'short-drama-director-script',
  'chapter-assistant',
  'chapter-analysis',
  'chapter-scene-plan',
] as const

/** The last chapters are told by their text, earlier ones by their endings. */
const quotedIn = ({ relatedChapters, earlierChapterSummaries, previousChapterHandoff }: AiTaskContext) =>
  scalarTextList([
    ...recordList(relatedChapters).map(({ preview }) => preview),
    ...recordList(earlierChapterSummaries).map(({ summary }) => summary),
    asRecord(previousChapterHandoff).endingText,
  ]).join('\n')

/** Nothing where nobody is asked for, or where the author has not let the assistant consult his chapters. */
function readPassagesAsked({ passagesAbout, enabledContextModules }: AiTaskContext): PassagesAsked | undefined {
  const { names, plan, chapterId, until, firstOnly } = asRecord(passagesAbout)
  const asked = {
    names: trimmedList(names),
    plan: trimmedText(plan),
    chapterId: trimmedText(chapterId),
    until: trimmedText(until),
    firstOnly: firstOnly === true,
  }
  return (asked.names.length > 0 || asked.plan || asked.chapterId) && isTicked(enabledContextModules, 'chapter')
    ? asked
    : undefined
}

const isShortDrama = (context: AiTaskContext) => context.projectKind === 'short-drama'

function usesStoryState({ task, context }: AiTaskPayload): boolean {
  return task === 'short-drama-director-script' || (task !== 'short-drama-episode-draft' && !isShortDrama(context))
}

/** What later chapters bring about binds no earlier one. Without a place, a request is about the whole book. */
const placeOf = ({ chapterIndex, chapterSortOrder }: AiTaskContext) => finiteNumber(chapterIndex ?? chapterSortOrder)

function readState(db: SqliteDatabase, projectId: string, context: AiTaskContext, plan?: string): StoryStateContext {
  const chapter = placeOf(context)
  const state = buildStoryStateContext(db, projectId, extractCharacterIds(context), chapter, plan)
  const told = { ...withoutClosed(db, projectId, state, chapter), narrator: narratorNear(db, projectId, chapter) }
  return withoutUnticked(told, context.enabledContextModules)
}

/** An empty block also takes away what a page may have sent under its name. */
function setBlock(context: AiTaskContext, field: keyof AiTaskContext, block: string): void {
  if (block) context[field] = block
  else delete context[field]
}

export function createContextEnrichment(
  openDatabase: OpenDatabase,
  embedTexts: EmbedTexts,
): KnowledgePort['enrichTaskContextForGeneration'] {
  return async (request, settings, signal) => {
    const { task, context } = request
    const projectId = trimmedText(context.projectId)
    if (!projectId) return
    const { contextWindow } = settings.writingRuntime ?? {}
    const asked = readPassagesAsked(context)
    delete context.passagesBlock
    const isAudit = task === 'story-deep-audit'
    const isHybrid = isOneOf(task, HYBRID_RETRIEVAL_TASKS)
    try {
      const db = await openDatabase()
      for (const quotes of ['characterSourceEvidence', 'evidence'] as const)
        if (context[quotes]) context[quotes] = notedQuotes(db, projectId, recordList(context[quotes]))
      const isToldState = isAudit || (usesStoryState(request) && (isHybrid || placeOf(context) !== undefined))
      const earlier = recordList(context.earlierChapterSummaries)
      const known = isToldState || earlier.length > 0 ? readState(db, projectId, context, asked?.plan) : undefined
      const held = isToldState ? known : undefined
      if (known && earlier.length > 0) {
        const [opener, ...told] = withEvents(db, projectId, [asRecord(context.novelOpenerSummary), ...earlier], known)
        Object.assign(context, { novelOpenerSummary: opener, earlierChapterSummaries: told })
      }
      const cards = extractCharacterIds(context).slice(0, MAX_TOLD_CHARACTERS)
      const passages = asked ? passagesAbout(db, projectId, asked, contextWindow, held, cards, quotedIn(context)) : ''
      const threads = recordList(context.plotThreads)
      if (threads.length > 0) context.plotThreads = withClosings(db, projectId, threads, placeOf(context))
      // The page tells those of the author.
      const isTold = (read: ForeshadowingState) => threads.some((thread) => isSameThread(thread, read))
      const state = held && {
        ...held,
        activeForeshadowing: held.activeForeshadowing.filter((thread) => !isTold(thread)),
      }
      // Others are told so with the state as a whole. What is planned of nobody yet may be about anybody.
      const partly = isAudit || isHybrid ? undefined : state
      const standing =
        partly &&
        (asked ? (passages || earlier.length > 0) && rewritingNote(partly, contextWindow) : formatStateForPlans(partly))
      setBlock(context, 'passagesBlock', lines(standing, passages))
      const stateBlock = state ? formatStoryStateForPrompt(state, false, contextWindow) : ''
      if (isAudit) {
        if (stateBlock) context.storyStateBlock = stateBlock
      } else if (isHybrid) {
        setBlock(context, 'storyStateBlock', stateBlock)
        const segments = await retrieveSemanticSegments(db, embedTexts, { projectId, context, settings, signal }).catch(
          () => [],
        )
        const unitLabel = isShortDrama(context) ? '集' : '章'
        setBlock(context, 'semanticSegmentsBlock', formatSemanticSegmentsForPrompt(segments, unitLabel))
      }
    } catch {
      // A task can do without these blocks.
    }
  }
}

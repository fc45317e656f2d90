import type { KnowledgePort } from '@main/ports/knowledge'
import { readStoredChapterBody } from '@main/workspace/chapters'
import { readStoredPlan } from '@main/workspace/plan-links'
import { fateOf } from '@shared/ai/fate'
import { createLinePause, ITEM_PATIENCE_MS } from '@shared/ai/line-pause'
import { asidesOf } from '@shared/episodes/asides'
import { readStateDelta } from '@shared/story-state/delta'
import type { StateBackfillProgress } from '@shared/story-state/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { errorMessage } from '@shared/values'
import { applyStateDelta } from './apply-delta'
import { type ExtractingModel, extractStateDelta } from './extraction'
import {
  findPlace,
  findUntoldChapters,
  followChapters,
  MIN_BODY_LENGTH,
  wantAllAnew,
  withdrawReplacedText,
} from './follow-chapters'
import { narratorNear } from './narrator'
import { buildStoryStateContext } from './read'
import { recordedChanges } from './recorded'
import { type OpenDatabase, saveLateResult } from './save'

interface Dependencies {
  openDatabase: OpenDatabase
  model: ExtractingModel
  flushMutations(): Promise<void>
}

const NAMED_REASONS = 10
const NAMED_CHAPTERS = 12

function describeFailures([reason, titles]: [string, string[]]): string {
  const named = titles.slice(0, NAMED_CHAPTERS).map((title) => `《${title}》`)
  return `${named.join('')}${titles.length > NAMED_CHAPTERS ? `等 ${titles.length} 处` : ''}：${reason}`
}

/**
 * Builds the state from the chapters that are already written, one after the other. What a later one has told stays as it
 * is. A chapter that fails is skipped, and remains due.
 */
export function createStateBackfill({
  openDatabase,
  model,
  flushMutations,
}: Dependencies): KnowledgePort['backfillProjectStateFromChapters'] {
  return async (settings, projectId, { onProgress, onUsage, signal, isAnew }) => {
    await flushMutations()
    const db = await openDatabase()
    followChapters(db, projectId)
    // Marked beforehand, so that one that is stopped goes on to the end the next time.
    if (isAnew) wantAllAnew(db, projectId)
    // Those whose present text the state has not heard.
    const due = new Set(findUntoldChapters(db, projectId).map(({ place }) => place))
    const plan = readStoredPlan(db, projectId)
    const chapters = plan.chapters
      .map((chapter, at) => ({ chapter, place: at + 1 }))
      .filter(({ place }) => due.has(place))
    const { isNotice } = asidesOf(plan)
    const total = chapters.length
    let processedChapters = 0
    const failures = new Map<string, string[]>()
    let shown: StateBackfillProgress | undefined
    const line = createLinePause((notice) => shown && onProgress({ ...shown, notice }))
    const repeating = { isStopped: () => signal.aborted, patienceMs: ITEM_PATIENCE_MS }

    for (const [index, { chapter, place }] of chapters.entries()) {
      const { id, title } = chapter
      const current = index + 1
      const report = (phase: StateBackfillProgress['phase']) =>
        onProgress(
          (shown = { projectId, current, total, chapterId: id, chapterTitle: title || `第 ${place} 章`, phase }),
        )
      let label = 'STATE_DELTA_EXTRACT'
      try {
        report('extracting')
        const db = await openDatabase()
        // In a long book this goes on for hours, in which the author may delete and add chapters.
        const body = readStoredChapterBody(db, projectId, id)
        const text = getPlainTextFromEditorContent(body)
        if (text.length < MIN_BODY_LENGTH) {
          // What its former text has told holds no more.
          await saveLateResult(openDatabase, projectId, (open) => withdrawReplacedText(open, projectId, id))
          processedChapters++
          continue
        }
        const present = findPlace(db, projectId, id)
        const narrator = narratorNear(db, projectId, present, text)
        const read = () =>
          extractStateDelta(
            model,
            { settings, text, signal, onUsage, recorded: recordedChanges(db, projectId, present) },
            { ...buildStoryStateContext(db, projectId, [], present), narrator },
          )
        const { delta, isPartial } = isNotice(chapter, text)
          ? { delta: readStateDelta({}), isPartial: false }
          : await line.repeat(read, repeating)
        label = 'POST_GENERATION_APPLY_STATE'
        report('applying')
        await saveLateResult(openDatabase, projectId, (open) =>
          applyStateDelta(open, projectId, findPlace(open, projectId, id), delta, { text: body, isPartial, narrator }),
        )
        if (isPartial) throw new Error('模型的回答不完整，只记录了其中完整的部分。')
        processedChapters++
      } catch (error) {
        signal.throwIfAborted()
        if (fateOf(error) === 'disowned') throw error
        const reason = errorMessage(error)
        failures.set(reason, [...(failures.get(reason) ?? []), title || `第 ${place} 章`])
        model.log.logError(label, settings, 'chapter-first-draft', error, 0)
      }
    }
    onProgress({ projectId, current: total, total, chapterId: '', chapterTitle: '', phase: 'done' })
    const reason = [...failures].slice(0, NAMED_REASONS).map(describeFailures).join('\n') || undefined
    return { totalChapters: total, processedChapters, skipped: total - processedChapters, reason }
  }
}

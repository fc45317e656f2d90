// Brings the story's state and index up to date with a draft. Nobody waits for it.
import type { KnowledgePort } from '@main/ports/knowledge'
import { logError } from '@main/support/log-error'
import { doubtAboutRewriting } from '@shared/ai/doubtful-text'
import { DRAFT_TASKS, isDraftTask } from '@shared/ai/task-kinds'
import type { AiTaskResult } from '@shared/ai/types'
import { abortable } from '@shared/async/waits'
import { chapterKey } from '@shared/chapters/chapter-key'
import { asList, asRecord, asText, finiteNumber, isOneOf } from '@shared/values'
import type { RunRelay } from './run-relay'
import type { RunningWork } from './running-work'
import { createStateReading } from './state-reading'
import type { PreparedTask, TaskRun } from './task-run'

interface Dependencies {
  knowledge: Pick<KnowledgePort, 'untilHeld' | 'runPostGenerationPipeline' | 'runSemanticIndexPipeline'>
  work: Pick<RunningWork, 'run'>
  relay: Pick<RunRelay, 'recordRun'>
}

const OF_EPISODE = ['short-drama-episode-draft', 'short-drama-repair'] as const
const REPAIRS = ['chapter-repair', 'short-drama-repair'] as const
const STAGES = [...DRAFT_TASKS, 'chapter-audit', ...REPAIRS] as const

/** Whether the answer is a text that its chapter may get. */
function isText({ request: { task, context } }: TaskRun, text: string, isCut: boolean): boolean {
  if (!isOneOf(task, REPAIRS)) return isDraftTask(task)
  return !isCut && !doubtAboutRewriting(text, asText(context.chapterContent), finiteNumber(context.targetWordCount))
}

/** A draft that is audited next waits for the verdict: a repaired text is read in its place, and no reading is paid for twice. */
export function createDraftFollowUps({ knowledge, work, relay }: Dependencies) {
  const waiting = new Map<string, () => void>()
  const keyOf = ({ projectId, chapterId }: TaskRun) => chapterKey(projectId, chapterId)

  function read({ request, projectId, chapterId }: TaskRun, { settings }: PreparedTask, text: string): void {
    const { context } = request
    const chapterIndex = finiteNumber(context.chapterIndex) ?? finiteNumber(context.chapterSortOrder) ?? 1
    async function followUp(signal: AbortSignal): Promise<void> {
      if (chapterId) await abortable(knowledge.untilHeld({ projectId, chapterId, text }), signal)
      const { onUsage, end } = createStateReading(relay, { projectId, chapterId, settings })
      const draft = { settings, projectId, chapterId, chapterIndex, text, context, onUsage, signal }
      if (isOneOf(request.task, OF_EPISODE)) return knowledge.runSemanticIndexPipeline(draft, '本集')
      await knowledge.runPostGenerationPipeline(draft)
      end({ status: 'success' })
    }
    work.run(followUp).catch((error) => logError('[ai] post-generation work failed:', error))
  }

  function readWaiting(run: TaskRun): void {
    if (!isOneOf(run.request.task, STAGES)) return
    waiting.get(keyOf(run))?.()
    waiting.delete(keyOf(run))
  }

  return {
    finish(run: TaskRun, prepared: PreparedTask, text: string, result: AiTaskResult): void {
      const { task, context } = run.request
      const isCut = result.truncated === true
      if (isText(run, text, isCut)) waiting.set(keyOf(run), () => read(run, prepared, text))
      const { pass, issues } = asRecord(result.audit)
      const isAuditedNext = task === 'chapter-first-draft' && context.isAuditedNext === true
      const isRepairedNext = task === 'chapter-audit' && !isCut && !pass && asList(issues).length > 0
      if (!isAuditedNext && !isRepairedNext) readWaiting(run)
    },
    /** The draft stays as it is. */
    fail: readWaiting,
  }
}

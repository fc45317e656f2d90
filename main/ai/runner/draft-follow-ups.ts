// Brings the story's state and index up to date with a draft. Nobody waits for it.
import type { KnowledgePort } from '@main/ports/knowledge'
import { logError } from '@main/support/log-error'
import { doubtAboutRewriting } from '@shared/ai/doubtful-text'
import { isDraftTask } from '@shared/ai/task-kinds'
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

const CHECKS = ['chapter-audit', 'chapter-repair'] as const

/** A draft that is audited next waits for the verdict: a repaired text is read in its place, and no reading is paid for twice. */
export function createDraftFollowUps({ knowledge, work, relay }: Dependencies) {
  const waiting = new Map<string, () => void>()

  function read({ request, projectId, chapterId }: TaskRun, { settings }: PreparedTask, text: string): void {
    const { context } = request
    const chapterIndex = finiteNumber(context.chapterIndex) ?? finiteNumber(context.chapterSortOrder) ?? 1
    async function followUp(signal: AbortSignal): Promise<void> {
      await abortable(knowledge.untilHeld({ projectId, chapterId, text }), signal)
      const { onUsage, end } = createStateReading(relay, { projectId, chapterId, settings })
      const draft = { settings, projectId, chapterId, chapterIndex, text, context, onUsage, signal }
      if (request.task === 'short-drama-episode-draft') return knowledge.runSemanticIndexPipeline(draft, '本集')
      await knowledge.runPostGenerationPipeline(draft)
      end({ status: 'success' })
    }
    work.run(followUp).catch((error) => logError('[ai] post-generation work failed:', error))
  }

  function readWaiting({ projectId, chapterId }: TaskRun): void {
    const key = chapterKey(projectId, chapterId)
    const readDraft = waiting.get(key)
    waiting.delete(key)
    readDraft?.()
  }

  function finishDraft(run: TaskRun, prepared: PreparedTask, text: string): void {
    const { request, projectId, chapterId } = run
    if (!projectId || !text.trim()) return
    const key = chapterKey(projectId, chapterId)
    waiting.delete(key)
    const isHeld = request.task === 'chapter-first-draft' && request.context.isAuditedNext === true
    if (isHeld && chapterId) waiting.set(key, () => read(run, prepared, text))
    else read(run, prepared, text)
  }

  function finishRepair(run: TaskRun, prepared: PreparedTask, text: string, isCut: boolean): void {
    const { chapterContent, targetWordCount, auditIssues } = run.request.context
    if (!run.projectId || asList(auditIssues).length === 0) return
    const isWhole = text.trim() && !isCut
    if (isWhole && !doubtAboutRewriting(text, asText(chapterContent), finiteNumber(targetWordCount))) {
      waiting.delete(chapterKey(run.projectId, run.chapterId))
      read(run, prepared, text)
    } else readWaiting(run)
  }

  return {
    finish(run: TaskRun, prepared: PreparedTask, text: string, result: AiTaskResult): void {
      const { task } = run.request
      const isCut = result.truncated === true
      const { pass, issues } = asRecord(result.audit)
      const isRepairedNext = !isCut && !pass && asList(issues).length > 0
      if (isDraftTask(task)) finishDraft(run, prepared, text)
      else if (task === 'chapter-repair') finishRepair(run, prepared, text, isCut)
      else if (task === 'chapter-audit' && !isRepairedNext) readWaiting(run)
    },
    /** The draft stays as it is. */
    fail(run: TaskRun): void {
      if (isOneOf(run.request.task, CHECKS)) readWaiting(run)
    },
  }
}

// The work after a draft. Nothing here undoes the draft: what fails is told to the windows as an issue.

import type { HostChannels } from '@main/channels/types'
import type { FinishedDraft } from '@main/ports/knowledge'
import type { SqliteDatabase } from '@main/support/sqlite'
import { chapterKey } from '@shared/chapters/chapter-key'
import { getErrorMessage } from '@shared/logging/error-message'
import { extractCharacterIds } from '@shared/story-state/characters'
import { runLightCheck } from '@shared/story-state/light-check'
import type { PostGenerationIssue, StateViolation } from '@shared/story-state/types'
import { manuscriptToHtml } from '@shared/text/editor-html'
import { nowIso } from '@shared/values'
import { applyStateDelta } from './apply-delta'
import { type ExtractingModel, extractStateDelta } from './extraction'
import { findPlace, withdrawReplacedText } from './follow-chapters'
import { narratorNear } from './narrator'
import { buildStoryStateContext } from './read'
import { type OpenDatabase, saveLateResult } from './save'

/** A step's label in the log, and what the author is told when it fails. */
type Step = Omit<PostGenerationIssue, 'detail'> & { label: string }

const EXTRACT: Step = {
  label: 'STATE_DELTA_EXTRACT',
  stage: 'state-delta',
  severity: 'warning',
  message: '本章正文已生成，但世界状态增量提取失败，角色状态和伏笔进度可能未同步。',
}
const APPLY: Step = {
  label: 'POST_GENERATION_APPLY_STATE',
  stage: 'pipeline',
  severity: 'error',
  message: '本章正文已生成，但世界状态写入失败，后续连续性检查可能暂时不准确。',
}
const INDEX: Step = {
  label: 'POST_GENERATION_INDEX',
  stage: 'vector-index',
  severity: 'warning',
  message: '本章正文已生成，但语义索引更新失败，相关片段可能暂时检索不到。',
}
const WHOLE: Step = {
  label: 'POST_GENERATION_PIPELINE',
  stage: 'pipeline',
  severity: 'error',
  message: '本章正文已生成，但后处理流水线执行失败，世界状态和语义索引可能没有更新。',
}

interface Dependencies {
  openDatabase: OpenDatabase
  model: ExtractingModel
  channels: Pick<HostChannels, 'broadcast'>
  indexChapterSegments(draft: FinishedDraft): Promise<void>
  forgetChapterSegments(projectId: string, chapterId: string): Promise<void>
}

function startReport({ model, channels }: Dependencies, draft: FinishedDraft, task: string) {
  const { settings, projectId, chapterId, chapterIndex } = draft
  const chapter = { projectId, chapterId, chapterIndex, generatedAt: nowIso() }
  const issues: PostGenerationIssue[] = []
  function fail({ label, ...issue }: Step, error: unknown): void {
    model.log.logError(label, settings, task, error, 0)
    issues.push({ ...issue, detail: getErrorMessage(error) })
  }
  return {
    issues,
    fail,
    async attempt<T>(step: Step, work: () => Promise<T>): Promise<T | undefined> {
      try {
        return await work()
      } catch (error) {
        fail(step, error)
        return undefined
      }
    },
    warn(violations: StateViolation[]): void {
      if (violations.length === 0) return
      const lines = violations.map(({ severity, message }) => `[${severity}] ${message}`)
      model.log.logResponse('LIGHT_CHECK', settings, task, lines.join('\n'), 0)
      if (chapterId) channels.broadcast('onChapterStateWarnings', { ...chapter, violations })
    },
    send: () => channels.broadcast('onChapterPostGenerationIssues', { ...chapter, issues }),
  }
}

export function createPostGenerationPipelines(dependencies: Dependencies) {
  const { openDatabase, model, indexChapterSegments, forgetChapterSegments } = dependencies
  /** By chapter, the draft that the model is reading, until another text takes its place. */
  const inReading = new Map<string, FinishedDraft>()

  async function withdrawChapterState(projectId: string, chapterId: string): Promise<void> {
    inReading.delete(chapterKey(projectId, chapterId))
    await saveLateResult(openDatabase, projectId, (db) => withdrawReplacedText(db, projectId, chapterId))
    await forgetChapterSegments(projectId, chapterId)
  }

  async function runPostGenerationPipeline(draft: FinishedDraft): Promise<void> {
    const { projectId, chapterId, chapterIndex } = draft
    const report = startReport(dependencies, draft, 'chapter-first-draft')
    const key = chapterKey(projectId, chapterId)
    inReading.set(key, draft)
    await report.attempt(WHOLE, async () => {
      // The model must be shown the state on which its delta will be laid, not that of an earlier draft of this chapter.
      const db = await openDatabase()
      const involved = extractCharacterIds(draft.context)
      const narrator = narratorNear(db, projectId, chapterIndex, draft.text)
      const before = { ...buildStoryStateContext(db, projectId, involved, chapterIndex), narrator }
      const extracted = await report.attempt(EXTRACT, () => extractStateDelta(model, draft, before))
      if (extracted) {
        const { delta, isPartial } = extracted
        if (isPartial) report.fail(EXTRACT, new Error('模型的回答不完整，只记录了其中完整的部分。'))
        report.warn(runLightCheck(draft.text, before, delta))
        const text = manuscriptToHtml(draft.text)
        function placeNow(db: SqliteDatabase): number | undefined {
          if (!chapterId) return chapterIndex
          return inReading.get(key) === draft ? findPlace(db, projectId, chapterId) : undefined
        }
        await report.attempt(APPLY, () =>
          saveLateResult(openDatabase, projectId, (db) =>
            applyStateDelta(db, projectId, placeNow(db), delta, { text, isPartial, narrator }),
          ),
        )
      }
      if (chapterId && inReading.get(key) === draft) await report.attempt(INDEX, () => indexChapterSegments(draft))
    })
    if (inReading.get(key) === draft) inReading.delete(key)
    report.send()
  }

  async function runSemanticIndexPipeline(draft: FinishedDraft, unitLabel: string): Promise<void> {
    const report = startReport(dependencies, draft, 'short-drama-episode-draft')
    if (draft.chapterId) {
      const message = `${unitLabel}已生成，但语义索引更新失败，后续分集可能暂时检索不到本集内容。`
      await report.attempt({ ...INDEX, message }, () => indexChapterSegments(draft))
    } else {
      report.issues.push({
        stage: 'vector-index',
        severity: 'warning',
        message: `${unitLabel}已生成，但缺少分集 ID，语义索引未更新。`,
        detail: 'AI task context.chapterId 为空。',
      })
    }
    report.send()
  }

  return { runPostGenerationPipeline, runSemanticIndexPipeline, withdrawChapterState }
}

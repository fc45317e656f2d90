// Splits several episodes with one skill and one model.
import { noteUnrenewed } from '@renderer/ai/unrenewed'
import type { AppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import { messagesOf } from '@renderer/store/other-work'
import { activeScriptSplitRunList, activeScriptSplitRuns, scriptSplitTaskKey } from '@renderer/store/split-runs'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { findRenewal } from '@shared/storyboard/script-changes'
import { extractStoryboardSegments } from '@shared/storyboard/segment-blocks'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { resolveSplitTarget, type SplitSkill } from '@shared/storyboard/split-target'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { uniqueBy, uniqueId } from '@shared/values'
import type { MessageApi } from 'naive-ui'
import {
  type BatchEpisode,
  type EpisodeBatchSummary,
  inBookOrder,
  laneCountOf,
  MAX_EPISODE_BATCH_CONCURRENCY,
  readEpisodeText,
  runEpisodeBatch,
  startSummary,
  tellFailures,
} from './episode-batch'
import { compareWithOrder, OF_EQUAL_ORDER } from './made'
import type { ScriptSplitRunOptions } from './run-options'
import { storyboardTextOf } from './soft-check-guard'
import { activeSoftCheckRuns, softCheckRunKey } from './soft-check-runs'
import { runScriptSplit } from './split/run'

const SCRIPT_SPLIT_BATCH_TASK_PREFIX = 'short-drama-script-split-batch:'
/** Ends only the entry in the dock, should a batch ever hang. */
const ENTRY_EXPIRES_AFTER_MS = 24 * 3_600_000
const UNFINISHED = '拆分未完成'

/** What the dialog offers for a batch, and mostly the run of each episode takes over. */
export interface ScriptSplitBatchChoices
  extends Pick<ScriptSplitRunOptions, 'userPrompt' | 'storyboardOptions' | 'storyboardAutoSoftCheckEnabled'> {
  /** Leaves out the episodes whose document an equal order has made of the text as it is. */
  skipsMade?: boolean
}

interface ScriptSplitBatchOrder extends ScriptSplitBatchChoices {
  chapters: readonly BatchEpisode[]
  skill: SplitSkill
  modelKey: string
  /** Automatic storyboards are always made one after the other. */
  concurrency?: number
}

/** Tells the outcome itself. An episode that fails keeps its last checkpoint and does not stop the others. */
export async function runScriptSplitBatch(
  store: AppStore,
  message: Pick<MessageApi, 'success' | 'warning' | 'error'>,
  {
    chapters,
    skill,
    modelKey,
    concurrency = MAX_EPISODE_BATCH_CONCURRENCY,
    skipsMade,
    ...choices
  }: ScriptSplitBatchOrder,
): Promise<EpisodeBatchSummary> {
  const project = store.currentProject
  const episodes = uniqueBy(chapters, ({ id }) => id)
  const summary = startSummary(episodes.length)
  const { total } = summary
  if (project?.projectKind !== 'short-drama' || total === 0) {
    message.error('没有可批量拆分的短剧分集。')
    return summary
  }
  const storyboardOptions = isAutomaticStoryboardSkillId(skill.id)
    ? (choices.storyboardOptions ?? normalizeStoryboardOptions({}))
    : undefined
  const projectId = project.id
  const isBeingSplit = ({ id }: BatchEpisode) =>
    activeScriptSplitRuns.has(scriptSplitTaskKey(projectId, id, skill.id, storyboardOptions?.duration, modelKey))
  const runnable = episodes.filter((episode) => !isBeingSplit(episode))
  summary.skipped = total - runnable.length
  if (runnable.length === 0) {
    message.warning(`所选 ${total} 集均无正文或已经在拆分。`)
    return summary
  }

  const key = `${SCRIPT_SPLIT_BATCH_TASK_PREFIX}${projectId}:${uniqueId('batch')}`
  const lanes = storyboardOptions ? 1 : laneCountOf(concurrency)
  const count = runnable.length
  const inOrder = inBookOrder(runnable, store.chapters)
  store.flushEditorContent()
  const orderedDocuments = store.chapterParallelDocuments

  /** The whole document that this batch would make anew. */
  function findMade(chapterId: string): ChapterParallelDocument | undefined {
    const documents = store.getProjectWorkspace(projectId).chapterParallelDocuments
    const { replaced: made } = resolveSplitTarget(documents, {
      ...{ chapterId, skill, modelKey },
      duration: storyboardOptions?.duration,
    })
    return made && !isIncompleteScriptSplitDocument(made.content) ? made : undefined
  }

  /** By itself or in another batch, while this one was still at other episodes. The author pays for it once. */
  const isMadeSince = (made: ChapterParallelDocument) =>
    orderedDocuments.every(({ id, generatedAt }) => id !== made.id || generatedAt < made.generatedAt)

  const order = { skill, modelKey, userPrompt: choices.userPrompt, storyboardOptions }
  const { markOf, reasonOf } = compareWithOrder(order)
  const renamed = () => renamedIn(store.getProjectWorkspace(projectId))

  /** What an equal order has made stays, as far as the script has. */
  const isKept = (made: ChapterParallelDocument) => skipsMade && reasonOf(made) === OF_EQUAL_ORDER

  async function splitEpisode(episode: BatchEpisode, signal: AbortSignal): Promise<boolean> {
    const { id } = episode
    const text = await readEpisodeText(store, projectId, id)
    const made = findMade(id)
    if (!text || signal.aborted || isBeingSplit(episode)) return false
    const changes = made ? findRenewal(made, text, renamed()) : 'all'
    if (made && changes.length === 0 && (isMadeSince(made) || isKept(made))) return false
    const renewal = made && isKept(made) ? changes : 'all'
    let failure: unknown
    const run = (options: ScriptSplitRunOptions) =>
      runScriptSplit({ id }, skill, modelKey, {
        ...{ project, storyboardOptions, signal, batchId: key },
        onError: (error) => (failure = error),
        ...options,
      })

    async function repair(softCheckDocument: ChapterParallelDocument, repairSegmentVideo: number): Promise<void> {
      const runKey = softCheckRunKey(projectId, softCheckDocument.id)
      await activeSoftCheckRuns.get(runKey)?.done
      // What stands between two segments is told by both, until one of them has been made anew.
      const left = findRenewal(findMade(id) ?? softCheckDocument, text, renamed())
      if (signal.aborted || (Array.isArray(left) && !left.includes(repairSegmentVideo))) return
      // Nobody is there to be asked. What breaks a rule is named in the report, and the text before stays there.
      await run({ softCheckDocument, repairSegmentVideo, askToUse: async () => true })
      const repairing = activeSoftCheckRuns.get(runKey)
      signal.addEventListener('abort', () => repairing?.cancel())
      await repairing?.done
      if (!repairing || failure) throw failure ?? new Error(UNFINISHED)
    }
    if (made && Array.isArray(renewal)) {
      for (const video of renewal) await repair(made, video)
      // So much new text is reviewed like a new storyboard.
      const isMostlyNew = renewal.length > extractStoryboardSegments(storyboardTextOf(made)).length / 2
      if (isMostlyNew && choices.storyboardAutoSoftCheckEnabled !== false) await run({ softCheckDocument: made })
      return !signal.aborted
    }

    const document = await run({ ...choices, orderedDocuments })
    if (!document) throw failure ?? new Error(UNFINISHED)
    return true
  }

  const replaced = runnable.flatMap(({ id }) => findMade(id) ?? []).filter((made) => !isKept(made))
  noteUnrenewed(projectId, replaced.map(markOf))
  const task: AiTaskInput = {
    key,
    kind: 'chapter-draft',
    label: '批量拆分剧本',
    description: storyboardOptions
      ? `正在按集顺序生成 ${count} 集自动分镜，并承接上一集正式剧本中的事实`
      : `正在以 ${lanes} 个并发拆分 ${count} 集；每集按所选 Skill 的格式和必要阶段生成`,
    panel: 'chapters',
    projectId,
    timeoutMs: ENTRY_EXPIRES_AFTER_MS,
    onCancel() {
      for (const run of activeScriptSplitRunList.value) if (run.batchId === key) store.cancelAiTask(run.taskKey)
    },
  }
  await runEpisodeBatch(summary, {
    task,
    // A storyboard takes over facts from the episode before it.
    chains: storyboardOptions ? [inOrder] : runnable.map((episode) => [episode]),
    lanes,
    work: splitEpisode,
  })

  const { success, failed, skipped, canceled } = summary
  const counts = `成功 ${success} 集，失败 ${failed} 集`
  const closing = messagesOf(store, projectId, message)
  if (canceled) {
    store.finalizeManualTask(key, 'error', `已取消；${counts}`)
    closing.warning(`批量拆分已取消：已完整完成 ${success} 集；各集最后成功检查点均已保留。`)
  } else if (failed > 0) {
    store.finalizeManualTask(key, 'error', `${counts}，跳过 ${skipped} 集`)
    closing.warning(`批量拆分完成：${counts}，跳过 ${skipped} 集。失败集已保留最后成功检查点。`)
  } else {
    store.finalizeManualTask(key, 'done')
    closing.success(`批量拆分完成：成功 ${success} 集${skipped ? `，跳过 ${skipped} 集` : ''}。`)
  }
  tellFailures(closing, task, summary, inOrder)
  return summary
}

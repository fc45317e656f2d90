import type { AppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import { messagesOf } from '@renderer/store/other-work'
import { chapterKey } from '@shared/chapters/chapter-key'
import { neighboursOf } from '@shared/chapters/conflict-copy'
import { uniqueBy, uniqueId } from '@shared/values'
import type { MessageApi } from 'naive-ui'
import { convertToDirectorScript, type DirectorScriptChoices } from './director-script'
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
import { directorScripts } from './made'

const DIRECTOR_SCRIPT_BATCH_TASK_PREFIX = 'short-drama-director-script-batch:'

interface DirectorScriptBatchOrder extends DirectorScriptChoices {
  chapters: readonly BatchEpisode[]
  concurrency?: number
}

/** Neighbours in the book wait for each other: an episode goes on from the new ending of the one before. */
function chainsOf(episodes: readonly BatchEpisode[], book: readonly BatchEpisode[]): BatchEpisode[][] {
  const chains: BatchEpisode[][] = []
  for (const episode of inBookOrder(episodes, book)) {
    const { previous } = neighboursOf(book, episode.id)
    const chain = chains.at(-1)
    if (previous && chain?.at(-1)?.id === previous.id) chain.push(episode)
    else chains.push([episode])
  }
  return chains
}

/** Tells the outcome itself. */
export async function runDirectorScriptBatch(
  store: AppStore,
  message: Pick<MessageApi, 'success' | 'warning'>,
  { chapters, concurrency = MAX_EPISODE_BATCH_CONCURRENCY, ...choices }: DirectorScriptBatchOrder,
): Promise<EpisodeBatchSummary> {
  const project = store.currentProject
  const episodes = uniqueBy(chapters, ({ id }) => id)
  const summary = startSummary(episodes.length)
  if (project?.projectKind !== 'short-drama' || episodes.length === 0) return summary

  const chains = chainsOf(episodes, store.chapters)
  const key = `${DIRECTOR_SCRIPT_BATCH_TASK_PREFIX}${project.id}:${uniqueId('batch')}`
  const task: AiTaskInput = {
    key,
    kind: 'director-script',
    label: '导演剧本转化',
    description: `按上一集最新正文与角色状态转化 ${episodes.length} 集，并自动覆盖保存`,
    panel: 'chapters',
    projectId: project.id,
    timeoutMs: 0,
  }
  // The scripts that they have from before are to be made anew, also by the next batch if this one is stopped.
  directorScripts.forget(...episodes.map(({ id }) => chapterKey(project.id, id)))
  await runEpisodeBatch(summary, {
    task,
    chains,
    lanes: laneCountOf(concurrency),
    async work({ id: chapterId }, signal) {
      const { chapters = [] } = store.projectWorkspaces[project.id] ?? {}
      if (!chapters.some(({ id }) => id === chapterId) || !(await readEpisodeText(store, project.id, chapterId)))
        return false
      const order = { projectId: project.id, chapterId, ...choices }
      const { refusal } = await convertToDirectorScript(store, order, signal)
      return !refusal
    },
  })

  const closing = messagesOf(store, project.id, message)
  tellFailures(closing, task, summary, chains.flat())
  const { success, failed, skipped, canceled } = summary
  if (canceled) {
    store.finalizeManualTask(key, 'error', `已取消；成功 ${success} 集`)
    return summary
  }
  store.finalizeManualTask(key, failed ? 'error' : 'done')
  const counts = `成功 ${success} 集，失败 ${failed} 集，跳过 ${skipped} 集`
  closing[failed ? 'warning' : 'success'](`导演剧本转化完成：${counts}。`)
  return summary
}

// A cloud task makes an episode's storyboard while the author goes on. Until it ends, lists and editors know it like a
// split of this window, whichever panel is open.
import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { activeScriptSplitRuns, type ScriptSplitRun, scriptSplitTaskKey } from '@renderer/store/split-runs'
import { retry } from '@shared/async/retry'
import { delay } from '@shared/async/waits'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { resolveSplitTarget } from '@shared/storyboard/split-target'
import { splitOptionsOf } from '@shared/storyboard-tasks/options'
import { isActiveStoryboardTask, type StoryboardMutationOf, type StoryboardTask } from '@shared/storyboard-tasks/types'

const POLL_MS = 2500
const RETRY_PAUSES_MS = [2500, 5000, 10_000, 30_000]
const SKILL = { id: AUTO_STORYBOARD_SKILL_ID, name: '自动分镜' }

type StoryboardOrder = Pick<StoryboardMutationOf<'start'>, 'projectId' | 'chapterId' | 'model' | 'options'>

/** By task: a retry writes where the first try would have written. */
const runs = new Map<string, ScriptSplitRun>()

// The field for the number of segments may be empty just now.
const durationOf = ({ options }: StoryboardOrder) => splitOptionsOf({ ...options, segments: 1 }).duration

/** What the task will write over once it is finished. */
export function replacedStoryboard(order: StoryboardOrder): ChapterParallelDocument | undefined {
  const { projectId, chapterId, model: modelKey } = order
  const documents = useAppStore().getProjectWorkspace(projectId).chapterParallelDocuments
  return resolveSplitTarget(documents, { chapterId, skill: SKILL, modelKey, duration: durationOf(order) }).replaced
}

function runOf(order: StoryboardOrder): ScriptSplitRun {
  const { projectId, chapterId, model: modelKey } = order
  const storyboardDuration = durationOf(order)
  return {
    taskKey: scriptSplitTaskKey(projectId, chapterId, SKILL.id, storyboardDuration, modelKey),
    projectId,
    chapterId,
    skillId: SKILL.id,
    skillName: SKILL.name,
    storyboardDuration,
    modelKey,
    documentId: replacedStoryboard(order)?.id,
  }
}

async function readTask({ projectId, chapterId }: ScriptSplitRun, taskId: string): Promise<StoryboardTask> {
  const answer = await getPlatformBridgeOrNull()?.getStoryboard?.(projectId, chapterId, taskId)
  if (!answer?.success) throw new Error(answer?.error)
  return answer.result
}

const isHeld = (run: ScriptSplitRun) => activeScriptSplitRuns.get(run.taskKey) === run

/** What a page has read of the tasks: the documents of those that have ended are free at once. */
export function releaseStoryboards(tasks: readonly StoryboardTask[]): void {
  for (const task of tasks) {
    const run = runs.get(task.id)
    if (run && isHeld(run) && !isActiveStoryboardTask(task)) activeScriptSplitRuns.delete(run.taskKey)
  }
}

/** `order` is known to the page that has started the task. */
export async function followStoryboardTask({ id }: StoryboardTask, order?: StoryboardOrder): Promise<void> {
  const known = runs.get(id) ?? (order && runOf(order))
  if (!known || (activeScriptSplitRuns.has(known.taskKey) && !isHeld(known))) return
  // Whoever followed an earlier try of the task stops.
  const run = { ...known }
  runs.set(id, run)
  activeScriptSplitRuns.set(run.taskKey, run)
  try {
    const read = () => readTask(run, id)
    while (isHeld(run)) {
      releaseStoryboards([await retry(read, { pauses: RETRY_PAUSES_MS })])
      await delay(POLL_MS)
    }
  } catch (error) {
    console.warn('[storyboards] a task can no longer be followed:', error)
    if (isHeld(run)) activeScriptSplitRuns.delete(run.taskKey)
  }
}

// The script splits that are under way in this window: the chapter list, the dialog and the checks look here.
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { computed, shallowReactive } from 'vue'

const SCRIPT_SPLIT_TASK_PREFIX = 'short-drama-script-split:'

export interface ScriptSplitRun {
  taskKey: string
  projectId: string
  chapterId: string
  skillId: string
  skillName: string
  /** Seconds of one segment of an automatic storyboard. */
  storyboardDuration?: string
  modelKey: string
  /** The batch that started it. */
  batchId?: string
  /** The document that it writes, or is replacing. */
  documentId?: string
  /** Checkpoints and received text that it keeps for a crash. Until it ends, they are of no use to the author. */
  copyIds?: readonly string[]
}

/** The keys of runs that are still being prepared. */
export const startingScriptSplitRuns = new Set<string>()

export const activeScriptSplitRuns = shallowReactive(new Map<string, ScriptSplitRun>())
export const activeScriptSplitRunList = computed(() => [...activeScriptSplitRuns.values()])

export const isBeingSplit = (chapterId: string) =>
  activeScriptSplitRunList.value.some((run) => run.chapterId === chapterId)

export const findActiveScriptSplitRun = (matches: (run: ScriptSplitRun) => boolean) =>
  activeScriptSplitRunList.value.find(matches)

/** A run that has ended stays ended. */
export function updateActiveScriptSplitRun(taskKey: string, update: (run: ScriptSplitRun) => ScriptSplitRun): void {
  const run = activeScriptSplitRuns.get(taskKey)
  if (run) activeScriptSplitRuns.set(taskKey, update(run))
}

/** Automatic storyboards of one episode may run side by side with different durations or models. */
export function scriptSplitTaskKey(
  projectId: string,
  chapterId: string,
  skillId: string,
  duration?: string,
  modelKey?: string,
): string {
  const key = SCRIPT_SPLIT_TASK_PREFIX + [projectId, chapterId, skillId].join(':')
  if (!isAutomaticStoryboardSkillId(skillId)) return key
  const model = modelKey?.trim()
  return key + (duration ? `:${duration}s` : '') + (model ? `:model:${encodeURIComponent(model)}` : '')
}

// What stands of the text as it is: the dialog tells why a batch need not make it again, and the batch asks at its turn.
import { createKeptMarks, findUnrenewed } from '@renderer/ai/unrenewed'
import { chapterKey } from '@shared/chapters/chapter-key'
import { isOfText, storedMark } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { isOfOrder, orderOf, type SplitSkill } from '@shared/storyboard/split-target'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import type { ScriptSplitRunOptions } from './run-options'

export const IS_DIRECTOR_SCRIPT = '已转成导演剧本'
export const OF_EQUAL_ORDER = '剧本和设置都没变'
export const OF_OTHER_SETTINGS = '剧本没变、设置不同'

export function compareWithOrder(choices: ScriptSplitRunOptions & { skill: SplitSkill; modelKey: string }) {
  const { skill, modelKey, userPrompt: storyboardUserPrompt, storyboardOptions } = choices
  const order = { skillId: skill.id, modelKey, storyboardUserPrompt, storyboardOptions }
  const orderMark = fnv1aBase36(JSON.stringify(orderOf(order)))
  const isUnrenewed = findUnrenewed()
  /** Whoever goes back to the settings before does not want what he has stopped. */
  const markOf = ({ id, updatedAt }: ChapterParallelDocument) => [id, `${updatedAt} ${orderMark}`] as const

  /** Empty where just this order was to make it anew and has not. */
  function reasonOf(made: ChapterParallelDocument): string {
    if (isUnrenewed(...markOf(made))) return ''
    return isOfOrder(made, order) ? OF_EQUAL_ORDER : OF_OTHER_SETTINGS
  }
  return { markOf, reasonOf }
}

/** By chapter, the text that a director script has replaced: nothing else tells these from other scripts. */
export const directorScripts = createKeptMarks('plotvane:director-scripts')

/** Answers for many at once. Where the old text has been restored, it is none. */
export function findDirectorScripts(projectId: string): (chapterId: string, text: string) => boolean {
  const replaced = directorScripts.read()
  return (chapterId, text) => text !== '' && !isOfText(storedMark(replaced.get(chapterKey(projectId, chapterId))), text)
}

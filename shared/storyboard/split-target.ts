// Which document a split writes.

import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { SkillDefinition } from '@shared/skills/types'
import { parseStoryboardOptionsSnapshot } from '@shared/storyboard/options'
import { latestAutomaticStoryboardDocument, latestSplitDocument } from '@shared/storyboard/source-context'
import { isRecoveryCopy } from '@shared/storyboard/split-notices'
import type { StoryboardDuration } from '@shared/storyboard/types'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import { isConflictCopy } from '@shared/text/title-marks'
import { isSameValue, uniqueId } from '@shared/values'

export type SplitSkill = Pick<SkillDefinition, 'id' | 'name' | 'version' | 'scope'>

export interface SplitTarget {
  /** Where the finished text goes. */
  documentId: string
  title: string
  /** The document that is made anew. */
  replaced?: ChapterParallelDocument
  /**
   * Where checkpoints go. What is there, finished or the far end of an earlier run, is not touched before the new text is
   * whole.
   */
  workingId: string
}

type SplitOrder = Partial<ChapterParallelDocument>

export const orderOf = (made: SplitOrder) => [
  ...[made.skillId, made.modelKey, made.storyboardUserPrompt || ''],
  parseStoryboardOptionsSnapshot(made.storyboardOptions),
]

/** Whether a document was ordered alike. Its text may have changed since, and by themselves its style and the skill. */
export const isOfOrder = (made: SplitOrder, order: SplitOrder): boolean => isSameValue(orderOf(made), orderOf(order))

interface SplitPlace {
  chapterId: string
  skill: Pick<SplitSkill, 'id' | 'name'>
  modelKey: string
  /** Of an automatic storyboard: these lie side by side for each duration and model. */
  duration?: StoryboardDuration
  resumed?: ChapterParallelDocument
}

/** What the author reads before a run that makes a document anew. */
export const replacementNote = ({ title, isEdited }: Pick<ChapterParallelDocument, 'title' | 'isEdited'>) =>
  `完成后更新“${title}”；在那之前原稿不动。${isEdited ? '你改过的原稿会另存为副本。' : '没有改过的原稿不另存。'}`

export function scriptSplitDocumentId(chapterId: string, skillId: string, runToken = ''): string {
  return `parallel-${chapterId}-${fnv1aBase36([chapterId, skillId, runToken].join('\0'))}`
}

export function resolveSplitTarget(
  held: readonly ChapterParallelDocument[],
  { chapterId, skill, modelKey, duration, resumed }: SplitPlace,
): SplitTarget {
  // A copy holds what an author has written and nothing else keeps.
  const documents = held.filter((document) => !isConflictCopy(document))
  const newId = scriptSplitDocumentId(chapterId, skill.id, duration ? `${duration}\0${modelKey}` : '')
  const own = documents.filter((document) => document.chapterId === chapterId && document.skillId === skill.id)
  const latestOf = (made: readonly ChapterParallelDocument[]) =>
    duration ? latestAutomaticStoryboardDocument(made, chapterId, duration, modelKey) : latestSplitDocument(made)
  const replaced =
    latestOf(own) ??
    documents.find(({ id }) => id === newId) ??
    // Another automatic skill has made it: the episode keeps one storyboard, not two.
    (duration && latestOf(documents))
  const documentId = replaced?.id ?? newId
  const isFinished = replaced && !isIncompleteScriptSplitDocument(replaced.content)
  const ownCheckpoint = resumed && !isRecoveryCopy(resumed.content) ? resumed.id : undefined
  if (isFinished && resumed && resumed.updatedAt < replaced.updatedAt) {
    // The author has worked on the finished one since. Both stand side by side.
    const besideId = ownCheckpoint ?? uniqueId('parallel')
    return { documentId: besideId, title: replaced.title, workingId: besideId }
  }
  return {
    documentId,
    title: replaced?.title ?? `拆分稿 · ${skill.name}`,
    replaced,
    workingId: ownCheckpoint ?? (replaced ? uniqueId('parallel') : documentId),
  }
}

import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { messagesOf } from '@renderer/store/other-work'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import { MAX_STORYBOARD_USER_PROMPT_LENGTH } from '@shared/storyboard/parallel-documents'
import type { SplitSkill } from '@shared/storyboard/split-target'
import { cutText, trimmedText } from '@shared/values'
import { useMessage } from 'naive-ui'
import type { ScriptSplitRunOptions } from './run-options'
import { runScriptSplit } from './split/run'

const SHOWN_SEGMENT_LENGTH = 1000

/** Splits an episode into a production document that one cloud skill writes. The episode's text never changes. */
export function useScriptSplit() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()

  /** Nothing when the run was refused, failed or was canceled: `onError` has the reason. */
  function runScriptSplitForChapter(
    chapter: Pick<ChapterRecord, 'id'>,
    skill: SplitSkill,
    modelKey: string,
    options: ScriptSplitRunOptions = {},
  ): Promise<ChapterParallelDocument | null> {
    const projectId = options.project?.id ?? store.selectedProjectId
    return runScriptSplit(chapter, skill, modelKey, { ...options, message: messagesOf(store, projectId, message) })
  }

  async function repairStoryboardSegment(
    chapter: Pick<ChapterRecord, 'id'>,
    skill: SplitSkill,
    document: Pick<ChapterParallelDocument, 'id'>,
    repairSegmentVideo: number,
    instruction = '',
  ): Promise<ChapterParallelDocument | null> {
    store.flushEditorContent()
    const stored = store.chapterParallelDocuments.find(({ id }) => id === document.id)
    if (!stored?.storyboardOptions || !stored.storyboardSoftCheck) return null
    return runScriptSplitForChapter(chapter, skill, stored.modelKey || store.appSettings.model, {
      softCheckDocument: stored,
      storyboardOptions: stored.storyboardOptions,
      repairSegmentVideo,
      askToUse: (fault, text) =>
        confirm({
          title: '仍然使用重修的这一段吗？',
          content: `${fault}\n\n${cutText(text, SHOWN_SEGMENT_LENGTH, '…')}`,
          positiveText: '仍然使用',
          negativeText: '保留原稿',
          unasked: true,
        }),
      userPrompt: trimmedText(instruction, MAX_STORYBOARD_USER_PROMPT_LENGTH),
    })
  }

  return {
    runScriptSplitForChapter,
    repairStoryboardSegment,
  }
}

import { NO_COMMAND_ID } from '@renderer/ai/context/assistant-vocabulary'
import { useHumanizeEntry } from '@renderer/humanize/use-humanize-entry'
import { useAppStore } from '@renderer/store'
import { ASSISTANT_TAB, useRightRail } from '@renderer/store/right-rail'
import { cutText, errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { HUMANIZE_ACTION } from '../pane/context-actions'

const SNIPPET_LENGTH = 60

/** Takes what the author chose for a selection to the rewrite or to the assistant. */
export function useSelectionActions() {
  const store = useAppStore()
  const rail = useRightRail()
  const message = useMessage()
  const { rewriteSelection } = useHumanizeEntry()

  return async function handleSelectionAction(action: string, selected: string): Promise<void> {
    rail.open(ASSISTANT_TAB)
    const [chapterId, text] = [store.selectedChapterId, selected.trim()]
    const held = store.currentChapterSelection
    if (text && (held?.chapterId !== chapterId || held.text !== text)) store.updateChapterSelection({ chapterId, text })
    if (action === HUMANIZE_ACTION) return rewriteSelection()

    const ai = (await import('@renderer/assistant/chapter/use-chapter-ai')).useChapterAi()
    if (ai.isSending) return void message.info('创作助理正在回复，请稍候')
    await ai
      .send(`[${action}] ${cutText(selected, SNIPPET_LENGTH, '...')}`, NO_COMMAND_ID)
      .catch((error) => message.error(errorMessage(error)))
  }
}

import { saveCoverAsset } from '@renderer/images/cover-asset'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { LIBRARY_PROJECT_ID } from '@shared/projects/id'
import { uniqueId } from '@shared/values'
import type { CoverInputs, CoverPromptWorkbenchResult } from './cover-prompt'
import { createHistoryItem, MAX_COVER_HISTORY } from './history'

export const AI_COVER_TASK_PREFIX = 'cover-generate:'

/** Draws the picture, stores it and enters it in the history, whether or not the page is still open by then. */
export async function generateCover(input: CoverInputs, promptResult: CoverPromptWorkbenchResult) {
  const store = useAppStore()
  const task = {
    key: `${AI_COVER_TASK_PREFIX}${uniqueId('run')}`,
    kind: 'cover',
    label: 'AI 生成封面',
    description: `正在为《${input.bookTitle}》渲染封面图`,
    panel: 'cover-workbench',
    projectId: LIBRARY_PROJECT_ID,
  }
  const { dataUrl, revisedPrompt = '' } = await store.runTrackedAiTask(task, async () => {
    const answer = await platformApi.generateImage({
      settings: store.appSettings,
      prompt: promptResult.prompt,
      projectId: '',
      requestKind: 'cover',
      renderMode: store.visualStyleProfile?.renderMode,
    })
    if (answer.success && answer.result.dataUrl) return answer.result
    throw new Error((!answer.success && answer.error) || '图片生成失败')
  })

  const fileName = `cover-workbench-${Date.now()}.png`
  const cover = await saveCoverAsset({ dataUrl, projectId: LIBRARY_PROJECT_ID, kind: 'cover-history', fileName })
  const history = [createHistoryItem(cover, input, promptResult), ...store.coverWorkbenchHistory]
  store.updateCoverWorkbenchHistory(history.slice(0, MAX_COVER_HISTORY))
  return { cover, revisedPrompt: revisedPrompt.trim() }
}

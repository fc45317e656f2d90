import { addInspirationCards, buildInspirationContext } from '@renderer/ai/inspiration-pack'
import { useAppStore } from '@renderer/store'
import { toldPlot } from '@shared/episodes/told-plot'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { useAiAction } from '../ai-action'

export function useInspirationPack() {
  const store = useAppStore()
  const message = useMessage()
  const { running, run } = useAiAction({
    key: 'inspiration-pack',
    kind: 'inspiration',
    panel: 'inspiration',
    label: 'AI 生成灵感',
    fallback: 'AI 生成灵感失败，请稍后重试',
  })

  async function generate(focus: string): Promise<void> {
    // Before the reads: another project may be open after them.
    const { currentProject: project, currentWorkspace: book } = store
    if (running.value || !project) return
    const reads = [
      buildInspirationContext(store, project, focus),
      store.readChapterWithBody(store.authorChapterId(), project.id),
    ] as const
    const [material, chapter] = await Promise.all(reads).catch((error) => {
      message.error(`正文读取失败：${errorMessage(error)}`)
      return []
    })
    if (!material) return
    const text = getPlainTextFromEditorContent(chapter?.content)
    const context = {
      ...material,
      chapterTitle: chapter?.title,
      chapterSummary: chapter && toldPlot(book, chapter, text),
      chapterContent: text,
    }
    await run(
      `正在生成「${focus}」主题的灵感卡片`,
      { task: 'inspiration-pack', context, failureText: 'AI 生成灵感失败，请检查模型配置' },
      ({ entries }, projectId) => addInspirationCards(store, projectId, focus, entries),
    )
  }

  return { running, generate }
}

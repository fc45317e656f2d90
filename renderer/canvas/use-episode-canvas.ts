import { saveFirst } from '@renderer/archives/save-first'
import { getPlatformBridgeOrNull, hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { detectPlatformCapabilities } from '@renderer/platform/capabilities'
import { useAppStore } from '@renderer/store'
import { currentSplitDocument, isUnfinishedSplit } from '@renderer/storyboard/publication-state'
import type { CanvasStoryboardRequest } from '@shared/canvas/requests'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { storyboardToOrder } from '@shared/storyboard/present-style'
import { isRecoveryCopy } from '@shared/storyboard/split-notices'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { errorMessage } from '@shared/values'
import { type MessageReactive, useMessage } from 'naive-ui'
import { onScopeDispose, ref, watch } from 'vue'

const UNTIL_CLOSED = { duration: 0, closable: true }

function findStoryboard(documents: readonly ChapterParallelDocument[], chapterId: string, shownId?: string) {
  const isStoryboard = (document: ChapterParallelDocument) =>
    document.chapterId === chapterId && isAutomaticStoryboardSkillId(document.skillId)
  return currentSplitDocument(documents.filter(isStoryboard), shownId)
}

/** Takes the selected episode of a short drama to the canvas. */
export function useEpisodeCanvas() {
  const store = useAppStore()
  const message = useMessage()
  const episodeCanvasOpening = ref(false)
  const episodeCanvasInjecting = ref(false)
  /** They lie over the page until the author closes them, asks again or goes to another episode. */
  let warnings: MessageReactive[] = []

  function warn(text: string): void {
    warnings = [...warnings, message.warning(text, UNTIL_CLOSED)]
  }

  function clearWarnings(): void {
    for (const warning of warnings) warning.destroy()
    warnings = []
  }
  watch(() => [store.selectedProjectId, store.selectedChapter?.id].join(), clearWarnings)
  onScopeDispose(clearWarnings)

  function selectedEpisode(): CanvasChapterScope | undefined {
    const { currentProject, selectedChapter } = store
    if (currentProject?.projectKind !== 'short-drama' || !selectedChapter) return undefined
    return { projectId: currentProject.id, chapterId: selectedChapter.id }
  }

  /** The canvas reads what is stored. */
  async function prepare({ projectId, chapterId }: CanvasChapterScope): Promise<void> {
    await store.ensureChapterBodyLoaded(chapterId)
    await store.assertNoCanonicalChapterConflict(chapterId, projectId)
    await saveFirst(store, '本集内容没有保存成功')
  }

  async function openInWindow({ projectId, chapterId }: CanvasChapterScope): Promise<void> {
    const answer = await platformApi.openVqCanvas({ projectId, chapterId, mode: 'editable' })
    if (!answer.success) throw new Error(answer.error)
  }

  async function handleMakeEpisode(): Promise<void> {
    const episode = selectedEpisode()
    if (!episode || episodeCanvasOpening.value) return
    episodeCanvasOpening.value = true
    const release = platformApi.reserveCanvasWindow?.()
    const waiting = message.loading('正在打开本集画布…', { duration: 0 })
    try {
      await prepare(episode)
      await openInWindow(episode)
      message.success(hasDesktopBridge() ? '砚舟画布 已打开；画布项目和工作流由本机保存' : '云画布已打开')
    } catch (error) {
      release?.()
      const detail = errorMessage(error, '本集制作画布启动失败')
      message.error(`${detail}；请检查画布运行状态后重试`, UNTIL_CLOSED)
    } finally {
      waiting.destroy()
      episodeCanvasOpening.value = false
    }
  }

  async function injectInWindow(request: CanvasStoryboardRequest): Promise<void> {
    await openInWindow(request)
    const answer = await platformApi.injectVqCanvasStoryboard(request)
    if (!answer.success) throw new Error(answer.error)
    const { count, assetCount, warnings: notes } = answer.result
    if (notes?.length) warn(notes.join('；'))
    message.success(`已注入并保存 ${count} 个视频节点${assetCount ? `，带入 ${assetCount} 个本集资产` : ''}`)
  }

  async function inject(request: CanvasStoryboardRequest): Promise<void> {
    episodeCanvasInjecting.value = true
    episodeCanvasOpening.value = true
    clearWarnings()
    const release = platformApi.reserveCanvasWindow?.()
    const waiting = message.loading('正在把分镜放上画布…', { duration: 0 })
    try {
      await prepare(request)
      await injectInWindow(request)
    } catch (error) {
      release?.()
      message.error(errorMessage(error, '注入画布失败'), UNTIL_CLOSED)
    } finally {
      waiting.destroy()
      episodeCanvasInjecting.value = false
      episodeCanvasOpening.value = false
    }
  }

  async function handleInjectCanvas(): Promise<void> {
    const episode = selectedEpisode()
    if (!episode || episodeCanvasOpening.value || episodeCanvasInjecting.value) return
    if (detectPlatformCapabilities().isDesktopShell && !getPlatformBridgeOrNull()?.injectVqCanvasStoryboard) {
      message.error('当前应用未加载画布注入能力，请完全退出并重新启动砚舟写作后重试', UNTIL_CLOSED)
      return
    }
    store.flushEditorContent()
    const { chapterParallelDocuments, visualStyleProfile } = store.getProjectWorkspace(episode.projectId)
    const shownId = store.selectedChapterParallelDocument?.id
    const document = findStoryboard(chapterParallelDocuments, episode.chapterId, shownId)
    if (!document) return void message.warning('请先生成本集自动分镜')
    if (isRecoveryCopy(document.content))
      return void message.warning('这份分镜还没有完成。改好后删去顶部“拆分未完成”那一行，就可以注入画布')
    if (isUnfinishedSplit(document)) return void message.warning('请等待自动分镜完整生成后再注入画布')
    const text = storyboardToOrder(document, visualStyleProfile)
    await inject({ ...episode, documentId: document.id, text })
  }

  return { episodeCanvasOpening, episodeCanvasInjecting, handleMakeEpisode, handleInjectCanvas }
}

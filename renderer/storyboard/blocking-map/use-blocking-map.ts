import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { ASSETS_TAB, useRightRail } from '@renderer/store/right-rail'
import type { ChapterRecord } from '@shared/chapters/types'
import { twoDigits } from '@shared/storyboard/segments'
import { errorMessage, nowIso } from '@shared/values'
import { useMessage } from 'naive-ui'
import { ref } from 'vue'

const MAX_TEMPORARY_IMAGES = 100

/** The video segment whose map is being drawn. There is one at a time. */
export const renderingBlockingMapVideo = ref<number>()

/** The name behind "场景：", with or without a list mark and emphasis. */
export function sceneNameOf(segmentText: string, videoNumber: number): string {
  const [, name = ''] = /^[^\S\r\n]*(?:[-*]\s+)?(?:\*\*)?场景(?:\*\*)?[：:](?:\*\*)?(.*)$/m.exec(segmentText) ?? []
  return name.trim() || `视频${twoDigits(videoNumber)}`
}

/** Draws who stands where in a segment, seen from above, and keeps it with the episode. */
export function useBlockingMap() {
  const store = useAppStore()
  const message = useMessage()
  const rail = useRightRail()

  /** Answers the name of the new picture. */
  async function render(chapter: ChapterRecord, videoNumber: number, text: string): Promise<string> {
    const { selectedProjectId: projectId } = store
    if (chapter.assetAssociationOverrides.temporaryImages.length >= MAX_TEMPORARY_IMAGES) {
      throw new Error(`每集最多保留 ${MAX_TEMPORARY_IMAGES} 张临时素材`)
    }
    const sceneName = sceneNameOf(text, videoNumber)
    const map = await platformApi.renderBlockingMapImage({ text, sceneName })
    if (!map.success) throw new Error(map.error)
    const { dataUrl, fileName, metadata } = map
    const saved = await platformApi.saveAssetImage({ dataUrl, projectId, fileName, kind: metadata.kind })
    if (!saved.success) throw new Error(saved.error || '站位图保存失败')
    const image = { id: crypto.randomUUID(), name: fileName, path: saved.relativePath, createdAt: nowIso() }
    await store.addTemporaryImages(projectId, chapter.id, [image])
    if (store.selectedChapterId === chapter.id) rail.open(ASSETS_TAB)
    return fileName
  }

  async function handleRenderBlockingMap(videoNumber: number, segmentText: string): Promise<void> {
    const { selectedChapter: chapter } = store
    if (!chapter || !segmentText || renderingBlockingMapVideo.value !== undefined) return
    renderingBlockingMapVideo.value = videoNumber
    try {
      message.success(`站位图已保存到本集临时素材：${await render(chapter, videoNumber, segmentText)}`)
    } catch (error) {
      message.error(errorMessage(error, '生成站位图失败'))
    }
    renderingBlockingMapVideo.value = undefined
  }

  return { handleRenderBlockingMap }
}

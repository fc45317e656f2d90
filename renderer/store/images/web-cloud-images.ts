import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { subscribeWebAssetInvalidations } from '@renderer/platform/web-assets'
import { createWebAssetLibraryReader, type PublishedAssetLibrary } from '@shared/images/asset-library-reader'
import type { EpisodeCloudImageChange, WebEpisodeCloudImages } from '@shared/images/types'
import { newerWebEpisodeCloudImages, parseWebEpisodeCloudImages } from '@shared/images/web-episode-images'
import { asRecord, errorMessage } from '@shared/values'
import { computed, onWatcherCleanup, shallowRef, watch } from 'vue'
import { sharedCloudSession } from '../cloud-session'
import type { StoreCore } from '../core'
import { clearAssetImageCache } from './asset-image-cache'

/** In a browser: the library of pictures that the open work's team has, and which of them the open episode refers to. */
export function createWebCloudImages({ state, workspaces, revision, resets }: StoreCore) {
  const library = shallowRef<PublishedAssetLibrary | null>(null)
  const images = shallowRef<WebEpisodeCloudImages | null>(null)
  const isSaving = shallowRef(false)
  const error = shallowRef('')
  /** Rises when the access is lost: whatever was under way then ends without effect. */
  let generation = 0
  /** Only the last read counts. */
  let lastRead = 0

  const followedProjectId = computed(() =>
    !hasDesktopBridge() && state.hasLoadedWorkspace.value && sharedCloudSession.value
      ? state.selectedProjectId.value
      : '',
  )

  function forgetEpisode(): void {
    generation++
    isSaving.value = false
    images.value = null
    error.value = ''
  }
  resets.add(forgetEpisode)
  // Pictures of one account must not show under the next.
  resets.add(() => clearAssetImageCache())

  function accept(row: unknown, projectId: string, chapterId: string, refusal: string): WebEpisodeCloudImages {
    const read = parseWebEpisodeCloudImages(row, projectId, chapterId)
    if (!read) throw new Error(refusal)
    images.value = newerWebEpisodeCloudImages(images.value, read)
    error.value = ''
    return read
  }

  async function refreshWebEpisodeCloudImages(): Promise<void> {
    const [asked, read] = [generation, ++lastRead]
    const [projectId, chapterId] = [followedProjectId.value, state.selectedChapterId.value]
    if (!projectId || !chapterId) return
    const isCurrent = () => asked === generation && read === lastRead
    try {
      const row = await platformApi.getEpisodeCloudImages?.(projectId, chapterId)
      if (isCurrent()) accept(row, projectId, chapterId, '服务端未提供本集云图状态')
    } catch (cause) {
      if (isCurrent()) error.value = errorMessage(cause, '读取本集云图失败')
    }
  }

  /** The page's copy of the episode, which its next save would otherwise take back to what it was. */
  function mirror({ projectId, chapterId, cloudAssetRefs }: WebEpisodeCloudImages): void {
    const chapter = workspaces.findChapter(projectId, chapterId)
    if (!chapter) return
    const assetAssociationOverrides = { ...chapter.assetAssociationOverrides, cloudAssetRefs }
    revision.ignoring(() => workspaces.replaceChapter(projectId, { ...chapter, assetAssociationOverrides }))
  }

  async function setWebEpisodeCloudImage(
    projectId: string,
    chapterId: string,
    { cloudProjectId, ...change }: EpisodeCloudImageChange & { cloudProjectId: string },
  ): Promise<void> {
    const isOpen = projectId === followedProjectId.value && chapterId === state.selectedChapterId.value
    const isHeld = images.value?.projectId === projectId && images.value.chapterId === chapterId
    const { changeEpisodeCloudImage } = platformApi
    if (
      !changeEpisodeCloudImage ||
      !isOpen ||
      !isHeld ||
      !images.value?.webEnabled ||
      cloudProjectId !== library.value?.cloudProjectId
    )
      throw new Error('当前分集未启用 Web 云图编辑，或云资产库已切换')
    if (isSaving.value) throw new Error('本集云图正在保存')

    const asked = generation
    isSaving.value = true
    try {
      const receipt = await changeEpisodeCloudImage(projectId, chapterId, change)
      if (asked !== generation || !images.value?.webEnabled) return
      const row = { ...asRecord(receipt), projectId, chapterId, webEnabled: true }
      const saved = accept(row, projectId, chapterId, '服务端未返回本集云图确认回执')
      lastRead++
      mirror(saved)
    } catch (cause) {
      if (asked === generation) await refreshWebEpisodeCloudImages()
      throw cause
    } finally {
      if (asked === generation) isSaving.value = false
    }
  }

  watch(
    followedProjectId,
    (projectId) => {
      if (!projectId) return
      const read = () => platformApi.getWorkspaceCloudAssetLibrarySnapshot({ projectId })
      const reader = createWebAssetLibraryReader(projectId, read, (published) => (library.value = published))
      const unsubscribe = subscribeWebAssetInvalidations((changed, reason) => {
        if (changed !== projectId) return
        if (reason === 'access-lost') {
          reader.revokeAccess()
          forgetEpisode()
        } else {
          reader.invalidate()
          void refreshWebEpisodeCloudImages()
        }
      })
      reader.invalidate()
      onWatcherCleanup(() => {
        reader.dispose()
        unsubscribe()
        library.value = null
      })
    },
    { immediate: true },
  )
  // Another tab may change what the episode refers to. Only a team has pictures to refer to.
  watch(
    () => {
      const chapter = workspaces.findChapter(followedProjectId.value, state.selectedChapterId.value)
      return library.value && chapter && JSON.stringify([chapter.id, chapter.assetAssociationOverrides.cloudAssetRefs])
    },
    (episode) => void (episode && refreshWebEpisodeCloudImages()),
  )

  return {
    currentCloudAssetLibrarySnapshot: library,
    webEpisodeCloudImages: images,
    webEpisodeCloudImagesSaving: isSaving,
    webEpisodeCloudImagesError: error,
    refreshWebEpisodeCloudImages,
    setWebEpisodeCloudImage,
  }
}

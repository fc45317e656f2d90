/*
 * Stores picked image files as temporary assets of the selected chapter. The files go one after
 * another: each is checked, read as a data URL and sent to the platform. A file that fails is only
 * noted by name, so the others still go on. What was stored reaches the store in a single call at
 * the end, and one warning names the rest.
 */
import { pickImageFiles, readImageFileAsDataUrl } from '@renderer/images/read-image-file'
import { platformApi } from '@renderer/platform/api'
import type { EpisodeTemporaryImage } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { ref } from 'vue'
import type { EpisodeAssets } from './use-episode-assets'

const MAX_TEMPORARY_IMAGES = 100
/**
 * Equals 31,457,280 bytes. A file of exactly this size still passes.
 */
const MAX_FILE_BYTES = 30 * 1024 * 1024
/** A file without a type is left to the host's check. */
const ACCEPTED_TYPES = ['image/png', 'image/jpeg', 'image/webp', '']

/** Pictures that belong to one episode alone. */
export function useTemporaryUploads(assets: EpisodeAssets) {
  const { store, message } = assets
  const uploading = ref(false)

  async function storeFile(
    file: File,
    projectId: string,
    chapterId: string,
  ): Promise<EpisodeTemporaryImage | undefined> {
    // Undefined stands for each kind of failure here, so the caller needs no catch per file.
    if (!ACCEPTED_TYPES.includes(file.type) || file.size > MAX_FILE_BYTES) return undefined
    try {
      const dataUrl = await readImageFileAsDataUrl(file)
      const request = { dataUrl, projectId, chapterId, fileName: file.name }
      const answer = await platformApi.saveEpisodeTemporaryAssetImage(request)
      if (answer.success) return answer.asset
      console.warn('[episode-assets] temporary image refused:', answer.error)
    } catch (error) {
      console.warn('[episode-assets] temporary image failed:', errorMessage(error))
    }
    return undefined
  }

  async function uploadTemporaryImages(files: readonly File[]): Promise<void> {
    // Taken once, so the whole batch goes to the chapter selected at the start, even if the user
    // moves on meanwhile.
    const { selectedProjectId: projectId, selectedChapterId: chapterId } = store
    if (files.length === 0 || !projectId || !chapterId || uploading.value || assets.isReadonly) return
    // Refuses the batch as a whole: with 98 held, 2 more are accepted, while 3 are turned away
    // without storing any.
    if (assets.overrides.temporaryImages.length + files.length > MAX_TEMPORARY_IMAGES)
      return void message.warning(`每集最多保留 ${MAX_TEMPORARY_IMAGES} 张临时素材`)
    uploading.value = true
    try {
      const added: EpisodeTemporaryImage[] = []
      const failed: string[] = []
      for (const file of files) {
        const image = await storeFile(file, projectId, chapterId)
        if (image) added.push(image)
        else failed.push(file.name)
      }
      if (added.length > 0) {
        await store.addTemporaryImages(projectId, chapterId, added)
        message.success(`已添加 ${added.length} 张临时素材`)
      }
      const rule = '仅支持 PNG、JPEG、WebP 且单张不超过 30 MB'
      if (failed.length > 0) message.warning(`${failed.length} 张图片未添加，${rule}：${failed.join('、')}`)
    } catch (error) {
      message.error(errorMessage(error))
    } finally {
      uploading.value = false
    }
  }

  return { uploading, pickTemporaryImages: async () => uploadTemporaryImages(await pickImageFiles()) }
}

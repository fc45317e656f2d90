/*
 * Exports the pictures and voices of the selected project's characters through the platform and
 * tells the author how it ended. isExporting covers the time from the request to its end, whatever
 * the outcome.
 */
import { withFailures } from '@renderer/assets/failures'
import { type AssetKit, allImagesOf } from '@renderer/assets/kit'
import { platformApi } from '@renderer/platform/api'
import type { CharacterRecord } from '@shared/characters/types'
import { errorMessage } from '@shared/values'
import { ref } from 'vue'

/**
 * Former voices count too, so a character with only a voice history can be exported.
 */
const hasFiles = (character: CharacterRecord) =>
  allImagesOf(character).length > 0 || character.voiceReference !== null || character.voiceReferenceHistory.length > 0

export function useCharacterExport({ store, message }: AssetKit) {
  const isExporting = ref(false)

  async function exportAllCharacterAssets(): Promise<void> {
    if (!store.characters.some(hasFiles)) return void message.warning('当前没有可导出的角色图片或声音')
    isExporting.value = true
    try {
      const answer = await platformApi.exportCharacterAssets({ projectId: store.selectedProjectId })
      // Asked before `success`, so an author who cancels sees neither an error nor a success.
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      const [images, voices] = [`${answer.exportedImageCount} 张角色图片`, `${answer.exportedVoiceCount} 个角色声音`]
      // Some files may fail although the export as a whole succeeded. The counts are then shown
      // with the failures, and for longer.
      if (answer.failedCount > 0)
        message.warning(
          withFailures(`已导出 ${images}、${voices}，${answer.failedCount} 个文件失败`, answer.failures),
          { duration: 8000 },
        )
      else message.success(`已导出 ${images}和 ${voices}到：${answer.directoryPath}`)
    } catch (error) {
      message.error(errorMessage(error, '角色资产导出失败'))
    } finally {
      isExporting.value = false
    }
  }

  return { isExporting, exportAllCharacterAssets }
}

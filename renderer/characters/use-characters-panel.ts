/*
 * Puts together everything the characters panel works with and adds the export of pictures and
 * voices. One kit, one editor and one batch dialog are created first and handed to the parts, so
 * that they work on the same form and the same batch. The library decides which characters are
 * shown, and the batch takes its targets from there. Parts that need others, such as the base
 * candidates, must be created after them.
 */
import { withFailures } from '@renderer/assets/failures'
import { useAssetImageList } from '@renderer/assets/images/image-list'
import { type AssetKit, useAssetKit } from '@renderer/assets/kit'
import { useAssetLibrary } from '@renderer/assets/library/library'
import { useAssetBatch } from '@renderer/assets/tasks/batch'
import { platformApi } from '@renderer/platform/api'
import { ASSET_KINDS, allImagesOf } from '@shared/assets/kinds'
import { buildCharacterAppearanceEditPrompt } from '@shared/characters/appearance-prompts'
import { formInputOf } from '@shared/characters/image-prompt'
import type { CharacterRecord } from '@shared/characters/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref } from 'vue'
import { characterSearchTexts } from './character-rows'
import { useCompliance } from './compliance/compliance'
import { characterOf, clearDescriptions, useCharacterEditor } from './editor/character-editor'
import { useCharacterEnhance } from './editor/enhance'
import { useAppearanceText } from './generation/appearance-text'
import { useBaseCandidates } from './generation/base-candidates'
import { useCanvasStyle } from './generation/canvas-style'
import { useCharacterBatch } from './generation/character-batch'
import { useVariantEditing } from './variants/variant-editing'
import { useVariantImages } from './variants/variant-images'
import { useCharacterVoices } from './voices/voices'

/**
 * Earlier voices count too, so a character that has nothing but a voice history can still be
 * exported.
 */
const hasFiles = (character: CharacterRecord) =>
  allImagesOf(character).length > 0 || character.voiceReference !== null || character.voiceReferenceHistory.length > 0

function useCharacterExport({ store, message }: AssetKit) {
  const isExporting = ref(false)

  async function exportAllCharacterAssets(): Promise<void> {
    if (!store.characters.some(hasFiles)) return void message.warning('当前没有可导出的角色图片或声音')
    isExporting.value = true
    try {
      const answer = await platformApi.exportCharacterAssets({ projectId: store.selectedProjectId })
      // Checked before `success`, so that cancelling ends quietly instead of being reported as an
      // error.
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      const [images, voices] = [`${answer.exportedImageCount} 张角色图片`, `${answer.exportedVoiceCount} 个角色声音`]
      // Some files may fail while the export as a whole succeeds. That gives a warning with the
      // failures, shown for 8 seconds.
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

export type CharactersPanel = ReturnType<typeof useCharactersPanel>

/**
 * Dresses the wish up as a change of look, so a retouch uses the same prompt builder. The
 * character may be missing, and then the prompt is built without its form input.
 */
function retouchPrompt(wish: string, character?: CharacterRecord): string {
  const change = { name: '用户修图要求', deltaDescription: wish }
  return buildCharacterAppearanceEditPrompt(change, character && formInputOf(character))
}

export function useCharactersPanel() {
  const kit = useAssetKit(ASSET_KINDS.character)
  const { store } = kit
  const editor = useCharacterEditor(kit)
  const appearance = useAppearanceText(kit, editor)
  const canvasStyle = useCanvasStyle(kit)
  const candidates = useBaseCandidates(kit, editor, appearance, canvasStyle)
  const batch = useAssetBatch(kit)
  // `toSorted` returns a new array; sorting in place would reorder the store's own list from
  // inside a computed value.
  const ordered = computed(() => store.characters.toSorted((a, b) => a.sortOrder - b.sortOrder))
  const library = useAssetLibrary(kit, {
    records: () => ordered.value,
    searchTexts: characterSearchTexts,
    // Removal goes to the store in one call for all chosen ids.
    remove: (ids) => store.deleteCharacters(ids),
    descriptions: { isBeingWritten: appearance.isBeingWritten, clear: (ids) => clearDescriptions(kit, editor, ids) },
  })

  return {
    kit,
    library,
    editor,
    batch,
    appearance,
    canvasStyle,
    candidates,
    images: useAssetImageList(kit, editor, {
      // The character is looked up when the prompt is built, by the owner of the picture, and not
      // when the panel is set up.
      retouchPrompt: (wish, { owner }) => retouchPrompt(wish, characterOf(kit, owner)),
    }),
    enhance: useCharacterEnhance(kit, editor),
    variants: proxyRefs({ ...useVariantEditing(kit, editor), ...useVariantImages(kit, editor, batch) }),
    voices: useCharacterVoices(kit, editor),
    compliance: useCompliance(kit),
    ...useCharacterBatch(kit, batch, () => library.shown, { appearance, candidates }),
    ...useCharacterExport(kit),
  }
}

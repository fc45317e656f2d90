import { useAssetImageList } from '@renderer/assets/images/image-list'
import { useAssetKit } from '@renderer/assets/kit'
import { useAssetLibrary } from '@renderer/assets/library/library'
import { useAssetBatch } from '@renderer/assets/tasks/batch'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { buildCharacterAppearanceEditPrompt } from '@shared/characters/appearance-prompts'
import { formInputOf } from '@shared/characters/image-prompt'
import type { CharacterRecord } from '@shared/characters/types'
import { computed, proxyRefs } from 'vue'
import { characterSearchTexts } from './character-rows'
import { useCompliance } from './compliance/compliance'
import { characterOf, clearDescriptions, useCharacterEditor } from './editor/character-editor'
import { useCharacterEnhance } from './editor/enhance'
import { useCharacterExport } from './export-assets'
import { useAppearanceText } from './generation/appearance-text'
import { useBaseCandidates } from './generation/base-candidates'
import { useCanvasStyle } from './generation/canvas-style'
import { useCharacterBatch } from './generation/character-batch'
import { useVariantEditing } from './variants/variant-editing'
import { useVariantImages } from './variants/variant-images'
import { useCharacterVoices } from './voices/voices'

export type CharactersPanel = ReturnType<typeof useCharactersPanel>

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
  const ordered = computed(() => store.characters.toSorted((a, b) => a.sortOrder - b.sortOrder))
  const library = useAssetLibrary(kit, {
    records: () => ordered.value,
    searchTexts: characterSearchTexts,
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

import { useAssetImageList } from '@renderer/assets/images/image-list'
import { useAssetKit } from '@renderer/assets/kit'
import { useAssetLibrary } from '@renderer/assets/library/library'
import type { AssetLibraryRow } from '@renderer/assets/library/rows'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { buildAssetRetouchPrompt } from '@shared/assets/retouch-prompt'
import type { SceneImageMode } from '@shared/scenes/image-modes'
import { useSceneBatch } from './batch'
import { useSceneDescriptions } from './description'
import { useSceneFamilies } from './families'
import { useFamilyEditor } from './family-editor'
import { handleGenerateSceneImage } from './generation'
import { familyListRow, lostBases, sceneListRow, sceneSearchTexts } from './listing'
import { useFamilyPalettes } from './palettes/family-palette'
import { usePaletteSync } from './palettes/palette-sync'
import { useScenePalette } from './palettes/scene-palette'
import { useScenePreviewWork } from './preview-work'
import { useSceneEditor } from './scene-editor'
import { useStateVariants } from './state-variants'

export type ScenesPanel = ReturnType<typeof useScenesPanel>

export function useScenesPanel() {
  const kit = useAssetKit(ASSET_KINDS.scene)
  const { store } = kit
  const families = useSceneFamilies(kit)
  const editor = useSceneEditor(kit, () => families.opened?.id)
  const images = useAssetImageList(kit, editor, { retouchPrompt: (wish) => buildAssetRetouchPrompt('scene', wish) })
  const descriptions = useSceneDescriptions(kit, editor)
  const library = useAssetLibrary(kit, {
    records: () => families.opened?.scenes ?? store.sceneLocations,
    searchTexts: sceneSearchTexts,
    remove: (ids) => ids.map((id) => store.deleteSceneLocation(id)),
    lossesWith: (ids) => lostBases(store.sceneLocations, ids),
    descriptions,
  })

  // A scene that another place points at has a card only inside its family.
  families.open(store.sceneLocations.find(({ id }) => id === library.focusedId)?.familyId)

  const showsFamilies = () => !families.opened && !library.isSelecting && !library.isSearching

  function rows(): AssetLibraryRow[] {
    if (showsFamilies())
      return families.entries.flatMap((entry) => [
        familyListRow(entry),
        ...entry.scenes.map((scene) => sceneListRow(scene, entry.family.name)),
      ])
    const scenes = library.shown.map((scene) => sceneListRow(scene, families.nameOf(scene.familyId)))
    return library.isSelecting ? scenes.map((row) => ({ ...row, depth: 0 })) : scenes
  }

  return {
    kit,
    library,
    families,
    showsFamilies,
    rows,
    openRow: ({ targetKind, targetId }: AssetLibraryRow) => (targetKind === 'group' ? families : editor).open(targetId),
    editor,
    familyEditor: useFamilyEditor(kit, families.open),
    images,
    descriptions,
    generateImage: (mode: SceneImageMode) => handleGenerateSceneImage(kit, editor, mode),
    batch: useSceneBatch(kit, families, descriptions),
    previewWork: useScenePreviewWork(images),
    scenePalette: useScenePalette(kit, editor, images),
    paletteSync: usePaletteSync(kit, editor, images),
    familyPalettes: useFamilyPalettes(kit),
    stateVariants: useStateVariants(kit),
  }
}

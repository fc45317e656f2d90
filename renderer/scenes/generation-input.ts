import type { AssetKit } from '@renderer/assets/kit'
import { activeStyleReferencePaths } from '@renderer/assets/tasks/image-requests'
import type { ImageOwner } from '@renderer/store/images/image-lists'
import { getImageProviderPreset } from '@shared/images/provider-presets'
import { resolveEffectiveScenePalette } from '@shared/scenes/palettes'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { pickFields, uniqueTrimmedList } from '@shared/values'

const MAX_WORLDVIEW_ENTRIES = 20

export type GenerationInput = ReturnType<typeof captureSceneGenerationInput>

export function findScene({ store }: AssetKit, { projectId, entityId }: ImageOwner): SceneLocationRecord | undefined {
  return store.getProjectWorkspace(projectId).sceneLocations.find(({ id }) => id === entityId)
}

export function requireOpenProject({ store }: AssetKit, projectId: string): void {
  if (store.selectedProjectId !== projectId) throw new Error('项目已切换，已停止提交后续场景生成任务')
}

/** All that a scene's generation takes from the open project. Records are never changed, so later edits do not reach it. */
export function captureSceneGenerationInput(kit: AssetKit, scene: SceneLocationRecord) {
  const { store } = kit
  const { currentProject: project, appSettings: settings } = store
  const profile = store.visualStyleProfile ?? null
  const family = store.sceneFamilies.find(({ id }) => id === scene.familyId)
  const palette = resolveEffectiveScenePalette(scene, family, profile)
  const references = [...activeStyleReferencePaths(kit), palette.imagePath]
  return {
    projectId: store.selectedProjectId,
    projectTitle: project?.title ?? '',
    projectGenre: project?.genre ?? '',
    projectKind: project?.projectKind,
    family,
    profile,
    scenes: store.sceneLocations,
    unifiedStylePrefix: store.sceneUnifiedPrefix.trim(),
    styleReferencePaths: getImageProviderPreset(settings.imageProvider).supportsImageReferences
      ? uniqueTrimmedList(references)
      : [],
    palette,
    settings: { ...settings },
    autoMode: store.sceneGraphAutoModeEnabled,
    worldviewTitles: store.worldviewEntries.map(({ title }) => title),
    worldviewEntries: pickFields(store.worldviewEntries.slice(0, MAX_WORLDVIEW_ENTRIES), 'type', 'title', 'content'),
  }
}

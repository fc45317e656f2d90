import type { AssetKit } from '@renderer/assets/kit'
import { activeStyleReferencePaths } from '@renderer/assets/tasks/image-requests'
import { nearestEntries } from '@shared/ai/nearness'
import { getImageProviderPreset } from '@shared/images/provider-presets'
import type { ImageOwner } from '@shared/images/types'
import { resolveEffectiveScenePalette } from '@shared/scenes/palettes'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { pickFields, uniqueTrimmedList } from '@shared/values'
import { datedWorldview } from '@shared/visual-style/dated-worldview'

const MAX_WORLDVIEW_ENTRIES = 20

export type GenerationInput = ReturnType<typeof captureSceneGenerationInput>

export function findScene({ store }: AssetKit, { projectId, entityId }: ImageOwner): SceneLocationRecord | undefined {
  return store.getProjectWorkspace(projectId).sceneLocations.find(({ id }) => id === entityId)
}

/** All that a scene's generation takes from its project. Records are never changed, so later edits do not reach it. */
export function captureSceneGenerationInput(
  kit: Pick<AssetKit, 'store' | 'kind'>,
  scene: SceneLocationRecord,
  projectId = kit.store.selectedProjectId,
) {
  const { store } = kit
  const { appSettings: settings } = store
  const project = store.projects.find(({ id }) => id === projectId)
  const workspace = store.getProjectWorkspace(projectId)
  const { visualStyleProfile: profile, sceneLocations: scenes, worldviewEntries } = workspace
  const family = workspace.sceneFamilies.find(({ id }) => id === scene.familyId)
  const palette = resolveEffectiveScenePalette(scene, family, profile)
  const quotations = [...scene.evidence, ...scene.sourceRefs].map(({ snippet }) => snippet)
  const work = [
    [scene.name, scene.description, ...scene.tags].join('\n'),
    quotations.join('\n'),
    family && `${family.name}\n${family.description}`,
  ]
  const references = [...activeStyleReferencePaths(kit, projectId), palette.imagePath]
  return {
    projectId,
    projectTitle: project?.title ?? '',
    projectGenre: project?.genre ?? '',
    projectKind: project?.projectKind,
    family,
    profile,
    scenes,
    unifiedStylePrefix: workspace.sceneUnifiedPrefix.trim(),
    styleReferencePaths: getImageProviderPreset(settings.imageProvider).supportsImageReferences
      ? uniqueTrimmedList(references)
      : [],
    palette,
    settings: { ...settings },
    autoMode: workspace.sceneGraphAutoModeEnabled,
    knowledgeDocuments: store.getProjectConstraints(projectId),
    worldviewTitles: worldviewEntries.map(({ title }) => title),
    worldviewEntries: pickFields(
      datedWorldview(workspace, nearestEntries(worldviewEntries, work, MAX_WORLDVIEW_ENTRIES)),
      'type',
      'title',
      'content',
    ),
  }
}

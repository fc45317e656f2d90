import {
  defaultAssetState,
  normalizeAssetStateDependency,
  normalizeSceneAssetStateForSave,
} from '@shared/scenes/asset-state'
import { createDefaultSceneFacts } from '@shared/scenes/normalize'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { scalarText, trimmedList } from '@shared/values'

export type SceneForm = ReturnType<typeof sceneFormOf>

const splitEntries = (text: string) => trimmedList(text.split(/[,，、\r\n]/))

/** Images, palettes and quoted passages are not edited here, so a save leaves them as the store has them. */
export function sceneFormOf(scene: SceneLocationRecord | undefined, defaultFamilyId = '') {
  const facts = { ...createDefaultSceneFacts(), ...scene?.sceneFacts }
  const { keyFixtures } = facts
  return {
    assetCode: scene?.assetCode ?? '',
    name: scene?.name ?? '',
    type: scene?.type ?? '',
    description: scene?.description ?? '',
    visualDescription: scene?.visualDescription ?? '',
    /** For the AI that writes the visual description; never stored. */
    visualGenerationRequirement: '',
    sceneFacts: {
      ...facts,
      keyFixtures: Array.isArray(keyFixtures) ? keyFixtures.join('、') : scalarText(keyFixtures),
    },
    familyId: scene?.familyId || defaultFamilyId,
    familyRole: scene?.familyRole ?? '',
    assetState: normalizeAssetStateDependency(scene?.assetState ?? defaultAssetState()),
    firstSeenTitle: scene?.firstSeenTitle ?? '',
    chapterTitles: [...(scene?.chapterTitles ?? [])],
    tags: [...(scene?.tags ?? [])],
    importance: scene?.importance ?? 'minor',
  }
}

export function buildSceneFormPayload({ visualGenerationRequirement: _, ...form }: SceneForm, sceneId = '') {
  return {
    ...form,
    assetCode: form.assetCode.trim(),
    sceneFacts: { ...form.sceneFacts, keyFixtures: splitEntries(form.sceneFacts.keyFixtures) },
    assetState: normalizeSceneAssetStateForSave(form.assetState, sceneId),
    chapterTitles: [...form.chapterTitles],
    tags: [...form.tags],
  }
}

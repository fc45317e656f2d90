/*
 * Turns whatever is stored as a family's spatial blueprint into a complete one, and holds two
 * prompt rules about the facts and structure of a place. Each stored space is rebuilt by
 * normalizeSpace before the nameless ones are dropped, while both image lists come out empty
 * whatever was stored. automatic-family.ts takes the result without a value as its defaults, so a
 * default changed here also changes which stored families count as untouched.
 */
import { asRecord, recordList, scalarTextList, textFields, type UnknownRecord } from '@shared/values'
import { normalizeSceneArtDirection } from '@shared/visual-style/scene-art-direction'
import type { SceneBlueprintSpace, SceneFamilySpatialBlueprint } from './types'

export const SCENE_ASSET_FACTUAL_RULE =
  '场景资产只记录正文能够证实的空间事实：位置、结构、出入口、陈设、材质与新旧损毁。不写人物、剧情动作和审美评价，不把简陋、破败之处美化成整洁或精致；正文没有交代的保持未指定。'

export const SCENE_BLUEPRINT_STRUCTURE_PRIORITY_RULE =
  '空间结构优先于装饰与氛围：先确定场景由哪些空间组成、各自的方位、如何连通、从哪里进出，再补充固定陈设与材质。同一地点在不同剧情阶段沿用同一套结构，只有正文明确写出改建或损毁时才改变。'

function normalizeSpace(stored: UnknownRecord): SceneBlueprintSpace {
  // An id or a name is enough for the space to pass the caller's filter; one with just a position
  // is lost.
  return {
    ...textFields(stored, 'id', 'name', 'role', 'position'),
    connectedTo: scalarTextList(stored.connectedTo),
    entrances: scalarTextList(stored.entrances),
    keyProps: scalarTextList(stored.keyProps),
    materialRules: scalarTextList(stored.materialRules),
  }
}

/** Without a value this is the empty blueprint. */
export function normalizeSceneFamilySpatialBlueprint(value?: unknown): SceneFamilySpatialBlueprint {
  const stored = asRecord(value)
  const artDirection = normalizeSceneArtDirection(stored.artDirection)
  return {
    ...(artDirection ? { artDirection } : {}),
    referenceStyleMode: stored.referenceStyleMode === 'reference-only' ? 'reference-only' : 'standard',
    ...textFields(stored, 'layoutPrompt', 'spatialRules', 'materialContinuityRules'),
    blueprintImages: [],
    cleanBlueprintImages: [],
    spaces: recordList(stored.spaces)
      .map(normalizeSpace)
      .filter(({ id, name }) => id || name),
  }
}

// A night, a quarrel or a meal in a courtyard is still the courtyard: such candidates fold into its base state.
import { toSimplified } from '@shared/text/script'
import { trimmedText } from '@shared/values'
import { sceneAssetStateHasMajorSpatialChange } from './identity'
import type { ExtractedSceneAssetState } from './types'

export interface ExtractedSceneIdentity {
  name: string
  familyName?: string
  familyRole?: string
  tags?: string[]
  assetState?: Partial<ExtractedSceneAssetState>
}

const PASSING = [
  '制冰|[煮熬][药草粥汤茶]+|疗伤|试铁片|试验|测试|做饭|吃饭|议事|讨论|争吵|照料|整理|搜查|打斗|睡觉|集合|对话|挑衅|远望|出行|相遇',
  '人物|家人|村民|群像|走位|情绪|剧情|临时|道具|冰盆|一盆冰|冰块',
].join('|')
const TIMES = '白天|夜晚|雨夜|雪夜|清晨|黄昏|傍晚|天气|灯火'
// What comes last is what is meant: 家人议事 passes, and the 议事厅 stays.
const TRANSIENT_ELEMENT = new RegExp(`(?:${PASSING})(?:时|中|后)?$`)
const TRANSIENT_NAME_PART = new RegExp(`(?:${PASSING}|${TIMES})(?:时|中|后)?$`)
const MAIN_LOCATION_ROLE = /^(primary[_\s-]?location|main[_\s-]?(location|space)|root|base|主场景|主空间)$/i
const NAME_SEPARATORS = /[-—–·|｜:：]+/

/** True for actions, people, moods and props: they happen in a place but are no part of it. */
export function isTransientSceneElement(text: string): boolean {
  return TRANSIENT_ELEMENT.test(toSimplified(text.trim()))
}

export function normalizeExtractedSceneNameForAsset(scene: ExtractedSceneIdentity): string {
  const name = trimmedText(scene.name)
  const familyName = trimmedText(scene.familyName)
  if (!name || !familyName || sceneAssetStateHasMajorSpatialChange(scene.assetState)) return name
  if (MAIN_LOCATION_ROLE.test(toSimplified(trimmedText(scene.familyRole)))) return familyName

  const parts = name
    .split(NAME_SEPARATORS)
    .map((part) => part.trim())
    .filter(Boolean)
  const lasting = parts.findLastIndex((part) => !TRANSIENT_NAME_PART.test(toSimplified(part)))
  return parts.slice(0, Math.max(lasting, 0) + 1).join('-') || familyName
}

/** Only a destroyed, rebuilt, re-purposed or overhauled place stays an asset of its own. */
export function normalizeExtractedSceneAssetIdentity<Scene extends ExtractedSceneIdentity>(scene: Scene): Scene {
  if (sceneAssetStateHasMajorSpatialChange(scene.assetState)) return scene
  const assetState: ExtractedSceneAssetState = {
    timeState: '未指定',
    livingStandard: '未指定',
    ...scene.assetState,
    stateLabel: '基础状态',
    isBaseState: true,
    baseSceneId: '',
    inheritedFromSceneId: '',
    baseSceneName: '',
    inheritedFromSceneName: '',
    plotPhase: '稳定空间',
    spatialArrangement: scene.familyRole || scene.familyName || scene.name,
    productionUse: '基础场景图',
    stableElements: [],
    changedElements: [],
    forbiddenFutureElements: [],
  }
  return {
    ...scene,
    name: normalizeExtractedSceneNameForAsset(scene),
    tags: (scene.tags ?? []).filter((tag) => !isTransientSceneElement(tag)),
    assetState,
  }
}

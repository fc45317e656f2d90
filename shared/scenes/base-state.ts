// A night, a quarrel or a meal in a courtyard is still the courtyard: such candidates fold into its base state.
import { toSimplified } from '@shared/text/script'
import { trimmedText } from '@shared/values'
import { sceneShouldRunAsDerivedState } from './asset-state'
import { sceneAssetStateHasMajorSpatialChange } from './identity'
import { MOMENT } from './moments'
import type { ExtractedSceneAssetState, SceneAssetState } from './types'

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
const EVENTS =
  '[婚葬丧]礼|宴[会席请]?|聚[会餐]|[晚舞年大集庙]会|(?:拍卖|演唱|音乐|发布|招聘)会|高峰|饭点|庆[典祝]|典礼|仪式|祭[祀祖]|守灵|开会|会议|审[讯问]|谈判|对峙|搏斗|厮杀|[交激混大]战|追[杀逐捕]|刺杀|比[武试]|表演|演出|拍卖|考试|[上下]课|[上下]班|营业|打烊|直播|采访|拍摄|约会|求婚|表白|见面|重逢|团聚|告别|用餐|停电|[点熄亮]灯|掌灯|案发|迎亲|拜堂|洞房|出殡|过年|新年|生日|开学|[散清]场|加班|法会|大[比典]|闭关|签约|回忆|围观|拥[挤堵]|热闹|冷清|安静|[雨雪]停|初[雪晴]'
/** 林晚疗伤时, 雨夜打斗后. Of 烧毁后的雨夜 the first part is no moment. */
const PASSING_STATE = new RegExp(
  `(?:${PASSING}|${TIMES}|${MOMENT}|${EVENTS})[时中后前里]?(?:期间|当天|时间|时分|时刻|现场|氛围|状态|场景)?$|^(?:基础|日常|平时|正常|普通)(?:状态)?$`,
)
const STATE_PARTS = /[的\p{P}\s]+|(?<=后)/u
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

  const pieces = name.split(NAME_SEPARATORS).map((part) => part.trim())
  const parts = pieces.filter(Boolean)
  const lasting = parts.findLastIndex((part) => !TRANSIENT_NAME_PART.test(toSimplified(part)))
  // 圣·乔治大教堂 is one name.
  if (lasting === pieces.length - 1) return name
  return parts.slice(0, Math.max(lasting, 0) + 1).join('-') || familyName
}

/** Destroyed, rebuilt, re-purposed or overhauled, or marked as lasting by the model for more than a time or an event. */
export function isLastingSceneState(state?: Partial<ExtractedSceneAssetState>): boolean {
  if (sceneAssetStateHasMajorSpatialChange(state)) return true
  const parts = toSimplified(trimmedText(state?.stateLabel)).split(STATE_PARTS).filter(Boolean)
  return state?.isBaseState === false && !parts.every((part) => PASSING_STATE.test(part))
}

/** What has become of a place. One may be 废弃 from the first, and 入住后 tells of its people. */
const BEFALLEN =
  /(?<![未没待将])(?:[烧焚炸冲摧拆损轰震砸撞]毁|[烧炸震拆轰夷冲撞压砸][塌平光垮没]|毁[坏掉于]|[坍倒垮崩]塌|塌陷|拆[除掉]|淹没|被[淹毁烧炸砸抄]|烧成|沦为|废墟|改[造装]?[为成作])(?![之以]?前)|(?:灾|劫|火烧|焚烧|抄家|查封|爆炸|轰炸|地震|洪水|大火|废弃|荒废|装修|翻[修新]|重修|修缮|改造)[之以]?后/

/**
 * A state as a reading compares it. The editor makes a base of a ruin that was found before its intact place, which is
 * another one still.
 */
export function comparedSceneState<State extends Partial<SceneAssetState> | undefined>(state: State): State {
  const isRuin = state?.isBaseState !== false && BEFALLEN.test(toSimplified(trimmedText(state?.stateLabel)))
  return isRuin && !sceneAssetStateHasMajorSpatialChange(state) ? { ...state, isBaseState: false } : state
}

/** Only a place in a lasting state stays an asset of its own beside the intact one. */
export function normalizeExtractedSceneAssetIdentity<Scene extends ExtractedSceneIdentity>(scene: Scene): Scene {
  const { assetState: state } = scene
  if (state && isLastingSceneState(state)) {
    // Without a base it would count as the base itself, and take the place of the intact one.
    const isUnlinked = state.isBaseState === false && !sceneShouldRunAsDerivedState(scene)
    return isUnlinked ? { ...scene, assetState: { ...state, baseSceneName: scene.familyName || scene.name } } : scene
  }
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

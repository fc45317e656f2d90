import { affirmativeDesignFacts } from './affirmative-facts'
import { facilityUseOf } from './facility-use'
import { firstLine, inferSceneArt, namedPlace, type SceneFactLayers } from './infer-scene-art'
import { normalizeSceneArtDirection, resolveSceneArtDirection } from './scene-art-direction'
import { SCENE_FACILITY_LABELS } from './scene-art-presets'
import type { SceneArtDirection, SceneArtRichness, SceneFacilityComplexity, SceneFacilityUse } from './types'

export interface SceneDesignInput {
  projectDirection?: unknown
  familyDirection?: unknown
  /** The scene's name, family role and type. */
  sceneIdentity?: string
  livingStandard?: string
  /** Description, tags, evidence, colours and materials. */
  sceneFacts?: string
  /** The family's name, description, shared visual rules and material continuity rules. */
  familyFacts?: string
  /** The project's genre and worldview. */
  projectFacts?: string
}

interface SceneDesign {
  direction: SceneArtDirection
  /** Whose setting holds, as shown to the user. */
  source: string
  reason: string
}

/** Where both kinds of words occur, modest wins. */
type SocialClass = 'modest' | 'lavish' | undefined

const UNSTATED_STANDARDS = ['', '未指定', '未知', '不详']
const MODEST_WORDS =
  /贫寒|贫穷|清贫|简陋|低收入|普通家庭|普通住宅|普通弟子|普通宿舍|普通办公室|廉租|出租屋|简朴|仆役|侍女房|佣人房/
const LAVISH_WORDS = /富丽|奢华|豪华|豪宅|豪门|皇宫|朝殿|金銮|高级|贵族|富裕/
const KEEP_EMPTY_WORDS =
  /空房|空置房|空场地|没有家具|无家具|没有设施|无设施|没有设备|无设备|禁止增设|不得增设|不增设|保持空置/

const PLAIN_USES = new Set<SceneFacilityUse | undefined>(['kitchen', 'bedroom', 'passage', 'outdoor'])
const FORMAL_USES = new Set<SceneFacilityUse>(['court', 'reception', 'office'])

const CLASS_REASONS = { modest: '，按普通或低预算阶层控制配置', lavish: '，按已确认的高等级场所细化设计' }

/** The design that holds for one scene, computed anew from the current facts and selections. */
export function resolveSceneDesign(input: SceneDesignInput): SceneDesign {
  const selection = resolveSceneArtDirection(input.projectDirection, input.familyDirection)
  const owner = normalizeSceneArtDirection(input.familyDirection) ? '本族组设置' : selection ? '项目设置' : '默认自动'
  if (selection?.presetId === 'facts') {
    return {
      direction: { ...selection, facilityComplexity: 'existing-only' },
      source: `${owner} · 仅按已有资料`,
      reason: '保留正文和已保存描述中的设施，不补全设计。',
    }
  }

  const facts = factLayersOf(input)
  const socialClass = socialClassOf(input.livingStandard, facts)
  const use = facilityUseOf(facts.identity) ?? facilityUseOf(facts.local)
  // These words are denials themselves, so they are looked for in the raw texts.
  const staysEmpty = KEEP_EMPTY_WORDS.test(`${input.sceneIdentity ?? ''} ${input.sceneFacts ?? ''}`)
  const facilityComplexity =
    !use || staysEmpty ? 'existing-only' : (selection?.facilityComplexity ?? complexityOf(use, socialClass))

  const isManual = selection !== undefined && selection.presetId !== 'auto'
  const design = isManual ? selection : automaticDesign(facts, socialClass, use, selection)
  if (design.presetId === 'facts') {
    return {
      direction: { ...design, facilityComplexity: 'existing-only' },
      source: `${owner} · 按场景自动匹配`,
      reason: '没有与这个场所的时代和地域都相合的设计，按已有资料绘制。',
    }
  }
  const classReason = socialClass ? CLASS_REASONS[socialClass] : ''
  return {
    direction: { ...design, facilityComplexity, ...(use && { facilityUse: use }) },
    source: `${owner} · ${isManual ? '手动选择优先' : '按场景自动匹配'}`,
    reason: `依据当前场所与正文用途${classReason}；设施${SCENE_FACILITY_LABELS[facilityComplexity]}。`,
  }
}

function factLayersOf(input: SceneDesignInput): SceneFactLayers {
  return {
    identity: affirmativeDesignFacts(input.sceneIdentity),
    local: affirmativeDesignFacts(input.sceneFacts),
    family: affirmativeDesignFacts(input.familyFacts),
    project: affirmativeDesignFacts(input.projectFacts),
  }
}

function socialClassOf(livingStandard: string | undefined, { identity, local }: SceneFactLayers): SocialClass {
  const stated = affirmativeDesignFacts(livingStandard)
  return UNSTATED_STANDARDS.includes(stated) ? (classIn(identity) ?? classIn(local)) : classIn(stated)
}

function classIn(text: string): SocialClass {
  if (MODEST_WORDS.test(text)) return 'modest'
  return LAVISH_WORDS.test(text) ? 'lavish' : undefined
}

function complexityOf(use: SceneFacilityUse, socialClass: SocialClass): SceneFacilityComplexity {
  if (socialClass === 'modest' || use === 'passage' || use === 'outdoor') return 'minimal'
  if (use === 'industrial' || (socialClass === 'lavish' && FORMAL_USES.has(use))) return 'complex'
  return 'standard'
}

/** Homes of all times are lived in alike. A king's hall is none. */
const HOMELY = /厨房|灶房|卧室|睡房|宿舍|客厅|堂屋/
const PALATIAL = /[宫殿]|城堡/

const isLavish = (socialClass: SocialClass, { project }: SceneFactLayers) =>
  socialClass === 'lavish' || (socialClass !== 'modest' && classIn(firstLine(project)) === 'lavish')

/** What the author has written himself holds in any case. Else a place is drawn from its facts, unless its design is sure. */
function automaticDesign(
  facts: SceneFactLayers,
  socialClass: SocialClass,
  use: SceneFacilityUse | undefined,
  selection: SceneArtDirection | undefined,
): SceneArtDirection {
  // A genre alone gives no design, but 豪门 leaves it open how its people live.
  const isOrdinary = (namedPlace(facts) ?? 'everyday') === 'everyday' && !isLavish(socialClass, facts)
  const isHome = HOMELY.test(facts.identity) && !PALATIAL.test(facts.identity) && isOrdinary
  const inference = inferSceneArt(facts)
  const presetId = inference?.presetId ?? (isHome ? 'everyday' : undefined)
  const customPrompt = selection?.customPrompt ?? ''
  const richness = selection?.richnessOverride ?? richnessOf(socialClass, use) ?? inference?.richness ?? 'restrained'
  if (presetId) return { presetId, richness, customPrompt, isMatched: true }
  return { presetId: customPrompt ? 'custom' : 'facts', richness, customPrompt }
}

function richnessOf(socialClass: SocialClass, use: SceneFacilityUse | undefined): SceneArtRichness | undefined {
  if (socialClass === 'lavish') return 'opulent'
  return socialClass === 'modest' || PLAIN_USES.has(use) ? 'restrained' : undefined
}

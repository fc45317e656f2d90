import { joinLines } from './prompt-text'
import { normalizeSceneArtDirection, sceneArtDirectionName } from './scene-art-direction'
import { findSceneArtPreset, SCENE_FACILITY_LABELS, SCENE_RICHNESS_LABELS } from './scene-art-presets'
import type { SceneArtDirection, SceneArtRichness, SceneFacilityUse } from './types'

/** Facilities are completed once, while the description is written; images only draw what was settled there. */
type SceneArtPromptStage = 'image' | 'compact-image' | 'description'

const FACILITY_CANDIDATES: Readonly<Record<SceneFacilityUse, string>> = {
  kitchen: '操作台面、日常炊具、普通食器收纳',
  bedroom: '寝具、普通衣物收纳、小型置物面',
  reception: '普通座具、低矮置物面、日常器皿收纳',
  court: '已有主位的承托与呈放面、礼仪区域的普通收纳',
  office: '普通书写工作面、座具、纸本文书收纳',
  industrial: '普通工作台、工具收纳、通行边界标记',
  shelter: '日常起居的普通置物、基础生活收纳',
  passage: '必要的普通通行边界标记',
  outdoor: '已有活动面的普通实用收边',
}

const MAX_ADDED_FACILITY_KINDS = { minimal: 1, standard: 3, complex: 5 }

const FACILITY_LIMITS =
  '正文明确的空房、空场地、无家具或禁止增设优先。不得新增门、窗、柱、房间、出口、管线、动力设备、武器、安防装置、法阵、贵重物品或推动剧情的关键道具；' +
  '不得提前放入后续剧情才出现的设施，不得借补全改变建筑骨架或损毁状态。'

const FACILITY_CONTINUITY =
  '补全属于美术设计，不是正文证据，不写入事实层，也不单列为道具资产。设施的清单、数量与相对位置在固定场景结构中一次确定，各视角逐项沿用；' +
  '变化状态继承基础状态的清单，只改动正文允许改动的部分。'

const APOCALYPSE_MOOD =
  '【末日氛围要求】以荒凉、压抑、孤立和持续的危机感为基调，借已有空间的遮挡、空旷、纵深与明暗面积来营造。' +
  '补光克制，暗部有层次且可读，通路清楚；暗部可读不等于均匀照亮。此氛围优先于项目默认的温暖、治愈、柔和通透等偏好，整洁不等于温馨。' +
  '保留项目或参考图的媒介、材质语言与主色，不强制冷色、夜景或下雨，白天与暖灯同样可以靠光比和空间形成压迫。' +
  '正文明确的时间、天气、光源，以及用户指定的温暖安全场所优先；不得添加废墟、污迹、血迹、怪物或剧情动作。'

const MATCHED_HEADING = '【按场所匹配的场景美术】（不是作者的选择，与正文不合之处不采用）'

const RICHNESS_RULES: Readonly<Record<SceneArtRichness, string>> = {
  restrained: '细节集中在必要的工艺和少量视觉重点上，保留清爽的大面；克制不等于空白或粗糙。',
  refined: '材质分区、边缘收口、纹样以及主次陈设都有清楚的层次。',
  opulent:
    '在事实允许的阶层之内，以丰富的工艺、分层的装饰和主位的视觉焦点体现，落实为已有构件上看得见的设计；不能只写“华丽”，也不靠堆放道具或扩大建筑。',
}

export const SCENE_ART_FACT_PRIORITY_RULE =
  '事实优先：正文写明的时代、阶层、材料、损毁状态与空间布局高于本美术方向，冲突时以正文为准；设计只细化已有构件，不新增出入口或关键道具。'

const COMPACT_FACT_PRIORITY_RULE = '正文的时代、阶层、材料、损毁及布局优先；不新增出入口或关键道具。'

const WRITING_RULE =
  '撰写描述时，把适用的主材、工艺、纹样、装饰层次与色彩关系写成固定结构和材质段落里具体可见的细节，至少覆盖三个不同维度，不堆砌“宏伟、华丽、高级”等形容词；已指定的材料不得替换，只能在该材料上细化工艺。负面提示词排除空间漂移、风格冲突和过度堆砌，不得机械地排除所选设计允许的内容。'

const DESIGN_RULES = [
  '项目画风中的题材名称只指导画法，不增加场景事实；未指定的材料、工艺、纹样与丰富度按本设计执行，不受画风预设的默认场所清单或装饰上限约束，但已明确的时代、技术水平与阶层不得改变。',
  '已有视觉描述中“不指定材质、保持中性、禁止一切装饰”之类的默认退让不是正文事实，应让位于所选设计，空间位置保持不变。',
  '所有视角共用同一套已确定的设计与材质锚点，只移动视点。',
  '本设计不决定真人、3D或2D媒介；画法与材质渲染遵循当前视觉风格，不另立主色。纯参考图模式下，媒介、光线与色彩仍取自参考图；场景明确的时间、天气和光源优先。',
]

export function buildSceneFacilityPrompt(value: unknown, stage: SceneArtPromptStage = 'image'): string {
  const direction = normalizeSceneArtDirection(value)
  if (!direction) return ''
  const { facilityComplexity = 'existing-only', facilityUse } = direction
  if (facilityComplexity === 'existing-only' || !facilityUse) return '设施配置：仅保留已有设施，不额外推断或增设。'

  const level = `设施配置：${SCENE_FACILITY_LABELS[facilityComplexity]}。`
  if (stage === 'image') {
    return `${level}设施的清单与位置以已保存的视觉描述、正文和参考图为准；生图与切换机位时不得再次补全、增加、删除或移动设施，只绘制已确定的方案。`
  }
  return joinLines([
    `【普通功能设施补全】${level}当前用途可考虑：${FACILITY_CANDIDATES[facilityUse]}。`,
    `先保留全部已有设施，再按时代、阶层、功能与可用空间，只补充确实缺少的普通设施，最多${MAX_ADDED_FACILITY_KINDS[facilityComplexity]}类；` +
      '这是上限而非指标，设施已齐或空间狭小时可以不加。基础指少而够用，常规指功能齐备，丰富指功能分区与收纳层次更多，三者都不代表贵重或奢华。',
    FACILITY_LIMITS,
    FACILITY_CONTINUITY,
  ])
}

export function buildSceneArtMoodPrompt(value: unknown): string {
  const presetId = normalizeSceneArtDirection(value)?.presetId
  return presetId === 'apocalypse' || presetId === 'apocalypse-road' ? APOCALYPSE_MOOD : ''
}

/** What the direction asks for; empty for "auto", "facts" and a custom direction without text. */
export function sceneArtDesignText(direction: SceneArtDirection): string {
  return direction.presetId === 'custom'
    ? direction.customPrompt
    : (findSceneArtPreset(direction.presetId)?.detail ?? '')
}

export function buildSceneArtDirectionPrompt(value: unknown, stage: SceneArtPromptStage = 'image'): string {
  const direction = normalizeSceneArtDirection(value)
  const design = direction && sceneArtDesignText(direction)
  if (!direction || !design) return ''

  const opening = [buildSceneArtMoodPrompt(direction), `美术方向：${sceneArtDirectionName(direction)}。${design}`]
  const richness = `装饰丰富度：${SCENE_RICHNESS_LABELS[direction.richness]}`
  const addition = direction.presetId === 'custom' ? '' : direction.customPrompt
  if (stage === 'compact-image') {
    return joinLines([
      ...opening,
      `${richness}。`,
      addition,
      COMPACT_FACT_PRIORITY_RULE,
      buildSceneFacilityPrompt(direction, 'image'),
    ])
  }
  return joinLines([
    direction.isMatched ? MATCHED_HEADING : '【用户已选场景美术】',
    ...opening,
    `${richness}：${RICHNESS_RULES[direction.richness]}`,
    addition && `补充设计要求：${addition}`,
    SCENE_ART_FACT_PRIORITY_RULE,
    buildSceneFacilityPrompt(direction, stage),
    stage === 'description' ? WRITING_RULE : '',
    ...DESIGN_RULES,
  ])
}

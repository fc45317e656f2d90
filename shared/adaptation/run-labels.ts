import type { AdaptationCardFunction, AdaptationProtagonistRelation } from './run-types'

export const ADAPTATION_CARD_FUNCTION_LABELS: Readonly<Record<AdaptationCardFunction, string>> = {
  opening: '开场建立',
  trigger: '触发事件',
  escalation: '冲突升级',
  reversal: '局势反转',
  reveal: '重要揭示',
  relationship: '关系推进',
  'emotional-reward': '情绪回报',
  payoff: '阶段兑现',
  transition: '阶段承接',
}

export const ADAPTATION_PROTAGONIST_RELATION_LABELS: Readonly<Record<AdaptationProtagonistRelation, string>> = {
  'direct-action': '主角直接行动',
  'external-pressure': '外部压力',
  'relationship-change': '主角关系变化',
  'information-reveal': '关键信息揭示',
  'side-branch': '可删支线',
}

const labelIn = (labels: Readonly<Record<string, string>>) => (value: string) =>
  Object.hasOwn(labels, value) ? (labels[value] ?? value) : value

/** An unknown value is its own label. */
export const adaptationCardFunctionLabel = labelIn(ADAPTATION_CARD_FUNCTION_LABELS)
export const adaptationProtagonistRelationLabel = labelIn(ADAPTATION_PROTAGONIST_RELATION_LABELS)

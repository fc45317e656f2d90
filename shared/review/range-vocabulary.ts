// The terms in which a range review plans a repair, and a proposal names its facts. Each with its label.
import { trimmedText } from '../values'

/** What a decisive action must have before it, for the audience to believe it. */
export const CAUSAL_LINK_LABELS = {
  value: '在乎什么',
  trigger: '为何是此刻',
  capability: '凭什么做得到',
  knowledge: '从何得知',
  'cost-benefit': '得失算不算得过来',
  alternatives: '为何不走更省事的路',
  escalation: '由轻到重的台阶',
  'protagonist-pressure': '主角为何躲不开',
  consequence: '事后的可见后果',
} as const

export const REPAIR_STRATEGY_LABELS = {
  'surface-existing-fact': '把已有事实演出来',
  'move-earlier': '把已有信息提前',
  'add-reaction': '补一个反应或选择',
  'add-step': '补一级台阶',
  'lower-intensity': '降低行为烈度',
  'align-fact': '统一前后说法',
  'carry-consequence': '承接后果',
  'cut-repetition': '删去重复',
} as const

const FACT_TYPE_LABELS = {
  character: '人物',
  relationship: '关系',
  motivation: '动机',
  resource: '资源',
  number: '数字',
  backstory: '前史',
  'world-rule': '世界规则',
  'plot-event': '情节事件',
} as const

/** A term as a prompt shows it, 「trigger（为何是此刻）」, or by its label alone. */
export function readTerm(value: unknown, labels: Readonly<Record<string, string>>): string {
  const given = trimmedText(value).replace(/\s*[（(][^（()）]*[)）]$/, '')
  return Object.keys(labels).find((term) => labels[term] === given) ?? given
}

export const CAUSAL_LINKS = Object.keys(CAUSAL_LINK_LABELS)
export const REPAIR_STRATEGIES = Object.keys(REPAIR_STRATEGY_LABELS)
export const FACT_TYPES = Object.keys(FACT_TYPE_LABELS)

/** No episode may write a fact that the plan does not hold, so one under a word of the model's own stays. */
export function readFactType(value: unknown): string {
  const type = readTerm(value, FACT_TYPE_LABELS)
  return FACT_TYPES.includes(type) ? type : 'plot-event'
}

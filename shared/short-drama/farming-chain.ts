import type { SignalGroup } from './genre-types'
import { findFirstSignalPosition, findLastSignalPosition, findSignalPositionAfter } from './signal-text'

type ChainCheck = { passed: true } | { passed: false; ref: string; hint: string }

const CRISIS_STEP = 'next_resource_crisis'
const CHAIN_STEPS = [
  'resource_problem',
  'concrete_solution',
  'visible_output',
  'beneficiary',
  'familiar_obstacle',
  CRISIS_STEP,
]
const TAIL_START = 0.7

const OUT_OF_ORDER: ChainCheck = {
  passed: false,
  ref: '种田经营链路顺序',
  hint: '种田剧必须按“资源缺口 -> 具体办法 -> 可见产出 -> 家庭/群像受益 -> 熟人社会阻力升级 -> 集尾下一轮资源危机”推进，不能只堆关键词或先爽后补资源词。',
}

const CRISIS_TOO_EARLY: ChainCheck = {
  passed: false,
  ref: '集尾下一轮资源危机',
  hint: '种田剧的尾段必须自然压出下一轮资源危机，不能在中段随手提过后用泛冲突收尾。',
}

/** Judges the order only of an episode that shows every step. */
export function validateFarmingBusinessChain(text: string, groups: readonly SignalGroup[]): ChainCheck {
  const steps = CHAIN_STEPS.flatMap((id) => groups.find((group) => group.id === id) ?? [])
  if (steps.some(({ signals }) => findFirstSignalPosition(text, signals) < 0)) return { passed: true }

  let cursor = -1
  for (const { signals } of steps) {
    cursor = findSignalPositionAfter(text, signals, cursor)
    if (cursor < 0) return OUT_OF_ORDER
  }

  const crisis = steps.find(({ id }) => id === CRISIS_STEP)
  const endsInCrisis = !crisis || findLastSignalPosition(text, crisis.signals) >= Math.floor(text.length * TAIL_START)
  return endsInCrisis ? { passed: true } : CRISIS_TOO_EARLY
}

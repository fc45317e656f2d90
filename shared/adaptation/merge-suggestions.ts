// Whether one character can take over the part of another.
import { clamp } from '../values'
import { adaptationCardFunctionLabel } from './run-labels'
import type { AdaptationCharacter, AdaptationMergeSuggestion, AdaptationPlotCard } from './run-types'

type Risk = AdaptationMergeSuggestion['risk']

const CONFIDENCES: Readonly<Record<Risk, number>> = { low: 0.72, medium: 0.5, high: 0.28 }

export interface CharacterPart {
  character: AdaptationCharacter
  /** The retained cards on which the character takes part. */
  cards: readonly AdaptationPlotCard[]
  isLead: boolean
}

function writtenRisk(text: string): Risk | undefined {
  if (!text) return undefined
  if (text.includes('高')) return 'high'
  return text.includes('低') ? 'low' : 'medium'
}

export function suggestMerge(
  source: CharacterPart,
  target: CharacterPart,
  affectedRelationshipIds: string[],
): AdaptationMergeSuggestion {
  const { name, mergeReason, mergePlan, mergeRisk, mergeConfidence } = source.character
  const stageIds = [...new Set(source.cards.map(({ stageId }) => stageId))]
  const functions = new Set(source.cards.map((card) => card.function))
  const shared = [...functions].filter((value) => target.cards.some((card) => card.function === value))
  const labels = shared.map(adaptationCardFunctionLabel).join('、')
  const meet = target.cards.some(({ stageId }) => stageIds.includes(stageId))
  const computed = source.isLead || target.isLead || !labels ? 'high' : meet ? 'low' : 'medium'
  return {
    targetCharacterId: target.character.id,
    sharedFunction: labels || '功能尚未重叠，需要谨慎评估',
    reason: mergeReason || `两人都参与${labels || '相关'}剧情，但仍需核对各自的主角影响。`,
    mergePlan:
      mergePlan ||
      `保留“${target.character.name}”作为唯一出场角色，把“${name}”在受影响剧情卡中的行动和信息功能转交给它。`,
    risk: writtenRisk(mergeRisk) ?? computed,
    confidence: clamp(mergeConfidence || CONFIDENCES[computed], 0, 1),
    affectedCardIds: source.cards.map((card) => card.id),
    affectedRelationshipIds,
    affectedStageIds: stageIds,
  }
}

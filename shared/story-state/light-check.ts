// Compares what a chapter reports with the state before it, by rules alone. It warns and never refuses.
import { toSimplified } from '@shared/text/script'
import type { CharacterChanges, StoryStateDelta } from './delta'
import type { CharacterState, StateViolation, StoryStateContext, WorldRule } from './types'

const RULE_PUNCTUATION = /[，。、；："'“”‘’（）《》【】！？…⋯—─·「」『』]/g
const RULE_FILLERS =
  /不能|不可|无法|不得|禁止|不会|不要|必须|只能|可以|应该|需要|[的了是在有和与或而但也都就才又被把让给对从向到以为于之]/g
const CONSTRAINT_RULE = /不|禁|无法|只能|必须/
const MAX_RULE_KEYWORDS = 8

interface KnownUpdate {
  stored: CharacterState
  changes: CharacterChanges
}

const warning = (type: StateViolation['type'], message: string): StateViolation => ({
  type,
  severity: 'warning',
  message,
})

function checkItemConsistency({ stored, changes }: KnownUpdate): StateViolation[] {
  return changes.inventory_delta.removed
    .filter((item) => !stored.inventory.includes(item))
    .map((item) =>
      warning('item_not_owned', `角色「${stored.characterId}」移除了物品「${item}」，但状态库中未记录该物品`),
    )
}

function checkLocationConsistency({ stored: { characterId, location }, changes }: KnownUpdate): StateViolation[] {
  const from = changes.location?.from
  if (!from || !location || from === location) return []
  const message = `角色「${characterId}」位置不一致：状态库记录在「${location}」，但 delta 声称从「${from}」移动`
  return [warning('location_mismatch', message)]
}

function extractRuleKeywords(rule: string): string[] {
  return toSimplified(rule)
    .replace(RULE_PUNCTUATION, ' ')
    .replace(RULE_FILLERS, ' ')
    .split(/\s+/)
    .filter((word) => word.length >= 2)
    .slice(0, MAX_RULE_KEYWORDS)
}

function checkWorldRuleViolations(chapterText: string, rules: WorldRule[]): StateViolation[] {
  const text = toSimplified(chapterText).toLowerCase()
  const isTouched = ({ ruleContent }: WorldRule) =>
    extractRuleKeywords(ruleContent).filter((word) => text.includes(word.toLowerCase())).length >=
    (CONSTRAINT_RULE.test(toSimplified(ruleContent)) ? 2 : 3)
  return rules
    .filter((rule) => rule.mustComply && isTouched(rule))
    .map(({ ruleContent, establishedChapter }) =>
      warning(
        'rule_violation',
        `可能违反世界规则「${ruleContent}」（第${establishedChapter}章确立）— 正文中出现相关关键词`,
      ),
    )
}

function checkStateConflicts({ stored: { characterId, physicalState }, changes }: KnownUpdate): StateViolation[] {
  const acts = changes.goals_update || changes.arc_progression || changes.power_level
  if (!/昏迷|死亡/.test(physicalState) || !acts || changes.physical_state) return []
  const message = `角色「${characterId}」当前状态为「${physicalState}」，但 delta 报告了主动行为变更且未恢复状态`
  return [warning('state_conflict', message)]
}

export function runLightCheck(
  chapterText: string,
  before: StoryStateContext,
  delta: StoryStateDelta,
): StateViolation[] {
  const updates = delta.characters_updated.flatMap(({ character_id, changes }) => {
    const stored = before.characterStates.find(({ characterId }) => characterId === character_id)
    return stored ? [{ stored, changes }] : []
  })
  return [
    ...updates.flatMap(checkItemConsistency),
    ...updates.flatMap(checkLocationConsistency),
    ...checkWorldRuleViolations(chapterText, before.worldRules),
    ...updates.flatMap(checkStateConflicts),
  ]
}

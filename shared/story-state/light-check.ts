// Compares what a chapter reports with the state before it, by rules alone. It warns and never refuses.
import { toSimplified } from '@shared/text/script'
import type { CharacterChanges, StoryStateDelta } from './delta'
import type { CharacterState, StateViolation, StoryStateContext, WorldRule } from './types'
import { isSameWording } from './wordings'

const RULE_PUNCTUATION = /[，。、；："'“”‘’（）《》【】！？…⋯—─·「」『』]/g
const RULE_FILLERS =
  /不能|不可|无法|不得|禁止|不会|不要|必须|只能|可以|应该|需要|[的了是在有和与或而但也都就才又被把让给对从向到以为于之]/g
/** What must be done is kept where its words stand, and what is forbidden broken. */
const PROHIBITION = /不[能可得会要许准]|无法|禁止|严禁/
const DENIAL = /[不没无未莫别勿岂？?]|难以|禁止/
const SENTENCE_END = /(?<=[。！？!?；\n])/
/** 昏迷后苏醒 and 险些死亡 hinder nobody, and a father's death not his son. */
const HELPLESS =
  /(?:^|[，。；、\s])(?:已经?|仍然?|还|重伤|中毒|陷入|处于|深度)*(?:昏迷(?:不醒|之?中|状态)?|死亡)(?=$|[，。；、\s])/

/** Whoever has died and goes on as a ghost acts. */
const ACTS_AS_GHOST = /[魂鬼灵]体|鬼魂|魂魄|亡[魂灵]|幽[魂灵]|附身/

const MIN_RULE_KEYWORDS = 2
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

/** Nobody's list is complete: that a thing is missing there says something only where it is somebody else's. */
function checkItemConsistency(
  { stored, changes }: KnownUpdate,
  everybody: readonly CharacterState[],
): StateViolation[] {
  const { added, removed } = changes.inventory_delta
  const has = (items: readonly string[], item: string) => items.some((held) => isSameWording(held, item))
  const isOfAnother = (item: string) => everybody.some((one) => one !== stored && has(one.inventory, item))
  return removed
    .filter((item) => !has([...stored.inventory, ...added], item) && isOfAnother(item))
    .map((item) =>
      warning('item_not_owned', `角色「${stored.characterId}」移除了物品「${item}」，但状态库中未记录该物品`),
    )
}

function extractRuleKeywords(rule: string): string[] {
  return rule
    .replace(RULE_PUNCTUATION, ' ')
    .replace(RULE_FILLERS, ' ')
    .split(/\s+/)
    .filter((word) => word.length >= 2)
    .slice(0, MAX_RULE_KEYWORDS)
}

/** All words of a prohibition within one sentence that denies nothing. That they merely occur in a chapter says little. */
function isBroken(rule: string, sentences: readonly string[]): boolean {
  const prohibitions = rule.split(/[，。；]/).filter((clause) => PROHIBITION.test(clause))
  return prohibitions.map(extractRuleKeywords).some((words) => {
    const isTold = (sentence: string) => words.every((word) => sentence.includes(word))
    return words.length >= MIN_RULE_KEYWORDS && sentences.some(isTold)
  })
}

function checkWorldRuleViolations(chapterText: string, rules: WorldRule[]): StateViolation[] {
  const sentences = toSimplified(chapterText)
    .toLowerCase()
    .split(SENTENCE_END)
    .filter((sentence) => !DENIAL.test(sentence))
  return rules
    .filter(({ mustComply, ruleContent }) => mustComply && isBroken(toSimplified(ruleContent).toLowerCase(), sentences))
    .map(({ ruleContent, establishedChapter }) =>
      warning(
        'rule_violation',
        `可能违反世界规则「${ruleContent}」（第${establishedChapter}章确立）— 正文中出现相关关键词`,
      ),
    )
}

function checkStateConflicts({ stored: { characterId, physicalState }, changes }: KnownUpdate): StateViolation[] {
  const acts = changes.goals_update || changes.arc_progression || changes.power_level
  const state = toSimplified(physicalState)
  if (!HELPLESS.test(state) || ACTS_AS_GHOST.test(state) || !acts || changes.physical_state) return []
  const message = `角色「${characterId}」当前状态为「${physicalState}」，但 delta 报告了主动行为变更且未恢复状态`
  return [warning('state_conflict', message)]
}

export function runLightCheck(
  chapterText: string,
  before: StoryStateContext,
  delta: StoryStateDelta,
): StateViolation[] {
  // Where another text has taken the place of what was read, nobody can tell who is wrong.
  const states = before.characterStates.filter(({ rewrittenIn }) => !rewrittenIn)
  const updates = delta.characters_updated.flatMap(({ character_id, changes }) => {
    const stored = states.find(({ characterId }) => characterId === character_id)
    return stored ? [{ stored, changes }] : []
  })
  return [
    ...updates.flatMap((update) => checkItemConsistency(update, states)),
    ...checkWorldRuleViolations(chapterText, before.worldRules),
    ...updates.flatMap(checkStateConflicts),
  ]
}

import { toSimplified } from '@shared/text/script'
import { trimmedText } from '@shared/values'
import { type CharacterTagsInput, characterTagLabels } from './tags'

interface AttractivenessInput {
  characterRole?: string
  characterDescription?: string
  characterTags?: CharacterTagsInput
  userAppearanceRequirement?: string
}

export interface Attractiveness {
  /** 1 (ugly on purpose) to 5 (a lead). */
  level: number
  reason: string
}

type Signal = 'requirement' | 'roleAndTags' | 'profile'

/** Neither 女主播 nor 女主人 is a lead, nor is who only belongs to one: 女主的母亲, 男主助理. */
const OTHER_WORD = '(?:人(?!公)|[播持管编任厨教治唱演])'
const RELATION =
  '的|身边|[父母爸妈哥姐弟妹爷奶]|前[任夫妻男女]|未婚|闺蜜|[好朋]友|同[学事]|室友|助理|秘书|上司|情敌|对手|师[父傅兄姐弟妹]|徒弟|丫鬟|侍[女卫]|保镖|司机|邻居'
const LEAD = new RegExp(`(?<!非)(?:主角(?!团)|主人公|[男女]主(?!${OTHER_WORD}))(?!角?(?:${RELATION}))`)

interface Ranked {
  importance?: unknown
  role?: string
  tags?: CharacterTagsInput
}

const roleAndTagsOf = ({ role, tags }: Ranked) => `${trimmedText(role)}\n${characterTagLabels(tags).join('、')}`

/** Only a reading of the text gives an importance. What an author writes on a card of his own stands in its role and tags. */
export const isLead = (card: Ranked): boolean =>
  card.importance === 'main' || LEAD.test(toSimplified(roleAndTagsOf(card)))

// The first match decides. Leads and passers-by are known by role and tags alone, since any description may mention one.
const RULES: readonly [signal: Signal, words: RegExp, level: number, reason: string][] = [
  ['requirement', /(?:明确要求|明确设定).*丑|丑角|猥琐|畸丑/s, 1, '用户明确要求丑角或畸丑外形'],
  ['requirement', /(?:美型|帅气|漂亮|魅力)反派/, 4, '用户明确要求美型反派'],
  ['roleAndTags', LEAD, 5, '角色定位或标签明确属于主角'],
  [
    'profile',
    /主角团|正文重要角色|重要伙伴|正派核心|主要角色|核心配角|关键角色|男二|女二|男配|女配/,
    4,
    '角色定位或标签明确属于主角团或重要角色',
  ],
  ['profile', /反派|恶人|恶霸|敌对角色|敌人|仇人/, 4, '反派不默认丑化，保持有设计感和辨识度'],
  ['roleAndTags', /丑角|猥琐|畸丑|极端讨厌/, 1, '正文明确要求丑角或极端不讨喜'],
  ['profile', /丑角|畸丑|(?:[长面]相|外貌|面容|形象)[^，。；\n]{0,4}(?:猥琐|丑陋)/, 1, '正文明确要求丑角或极端不讨喜'],
  ['roleAndTags', /路人|群众|一次性|功能型|普通配角|普通人/, 3, '角色明确属于路人、功能角色或普通配角'],
]

/** How good-looking a character's image description should aim to be. */
export function resolveCharacterAppearanceAttractivenessLevel(input: AttractivenessInput): Attractiveness {
  const roleAndTags = roleAndTagsOf({ role: input.characterRole, tags: input.characterTags })
  const signals: Record<Signal, string> = {
    requirement: trimmedText(input.userAppearanceRequirement),
    roleAndTags,
    profile: `${roleAndTags}\n${trimmedText(input.characterDescription)}`,
  }
  for (const [signal, words, level, reason] of RULES) {
    if (words.test(toSimplified(signals[signal]))) return { level, reason }
  }
  return { level: 4, reason: '未标记为反派或路人，有名角色默认保持好看且有辨识度' }
}

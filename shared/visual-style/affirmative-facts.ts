import { asText } from '@shared/values'

const DENIAL_WORDS =
  '没有|并无|毫无|绝无|全无|并非|绝非|而非|不是|不像|不算|不属于|不存在|不含|不带|不设|不见|未见|未出现|不出现|不使用|不采用|不添加|不增设|' +
  '不要|不得|不能|不可有|不应|不许|不允许|无需|无须|禁止|严禁|切勿|避免|排除|拒绝|杜绝'

// A single 非, 无 or 不 denies only before a design word: 非常, 无极殿, 无人机 and 不夜城 deny nothing.
const DESIGN_WORDS =
  '任何|现代|当代|古代|古装|古风|民国|年代|都市|科幻|科技|高科技|近未来|赛博|末世|末日|废土|丧尸|仙侠|修仙|玄幻|武侠|灵异|民俗|' +
  '宫廷|皇宫|豪门|豪宅|别墅|豪华|奢华|富丽|富裕|高级|贵族|贫穷|贫寒|简陋'

const DENIAL = `(?:${DENIAL_WORDS}|[非无不](?=${DESIGN_WORDS})|\\b(?:no|not|non|without)\\b)`
const CLAUSE_END = '，。；！？,;!?\\n（）()'

/** Within a clause: from the denial to the end, to a blank between joined facts, or to a turn such as 而是. */
const DENIED_STRETCH = new RegExp(`${DENIAL}[：: ]*(?:(?!而是|只是|只有|仅有|但|却)(?:\\S|(?<=[、a-z]) ))*`, 'gi')

/** A clause whose denial stands last: "霓虹灯一概没有", "赛博元素禁止出现". */
const DENIED_AT_END = new RegExp(`(?:${DENIAL_WORDS})(?:出现|存在|使用|添加)?\\s*$`)
const CLAUSE = new RegExp(`[^${CLAUSE_END}]+`, 'g')

/** The text without what it denies, so that "没有现代电器" never makes a scene modern. */
export function affirmativeDesignFacts(value: unknown): string {
  return asText(value)
    .replace(CLAUSE, (clause) => (DENIED_AT_END.test(clause) ? '' : clause.replace(DENIED_STRETCH, '')))
    .replace(/^[，。；！？,;!?\s]+/, '')
    .trim()
}

/** The same for texts with visual descriptions, whose negative section may list bare terms. */
export function affirmativeVisualFacts(text: string): string {
  return affirmativeDesignFacts(text.replace(/【负面提示词】\n?.*/g, ''))
}

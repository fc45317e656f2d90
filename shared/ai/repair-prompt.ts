import { cutText } from '@shared/values'
import type { PromptPair } from './types'

const USER_PROMPT_EXCERPT = 400
/** There the form of the reply is told, without which nobody could put it right. */
const USER_PROMPT_END = 2000

const REPAIR_SYSTEM = '你是 JSON 输出修复助手。你只负责把已有回复整理成合法 JSON，不能输出 Markdown、解释或额外文本。'

const REPAIR_RULES = [
  '只返回一个合法的 JSON 对象。',
  '不要添加任何与任务无关的解释。',
  '缺失的字段，依据任务要求补上最合理的内容。',
  '如果上面列出了失败原因，先把对应字段改对。',
]

const numbered = (lines: readonly string[]) => lines.map((line, index) => `${index + 1}. ${line}`).join('\n')

/** Asks for a reply again, as the JSON that its task demanded. */
export function buildRepairPrompt(system: string, user: string, reply: string, errors: string[] = []): PromptPair {
  const end = user.slice(USER_PROMPT_EXCERPT).slice(-USER_PROMPT_END)
  const blocks = [
    '请按照任务要求，把下面的模型回复修正为严格合法的 JSON。',
    `原始系统要求：\n${system}`,
    `原始用户要求（摘要）：\n${cutText(user, USER_PROMPT_EXCERPT, '\n…（已截断）')}`,
    ...(end ? [`原始用户要求的结尾：\n${end}`] : []),
    `模型原始回复：\n${reply}`,
    ...(errors.length > 0 ? [`校验失败的具体原因：\n${numbered(errors)}`, '请优先修正以上问题。'] : []),
    `要求：\n${numbered(REPAIR_RULES)}`,
  ]
  return { system: REPAIR_SYSTEM, user: blocks.join('\n\n') }
}

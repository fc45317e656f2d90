import { toSimplified } from '../text/script'

const LONGEST_REFUSAL = 300
const OPENING =
  /^(?:(?:非常|十分|很|真的)?(?:抱歉|对不起|不好意思|遗憾)|作为(?:一个|一名)?\s*(?:AI|人工智能)|[您你]的(?:请求|要求)|这个请求)/i
const DENIAL =
  /(?:无法|不能|不便|没办法|不可以)[^。！!\n]{0,40}(?:提供|创作|生成|写|完成|协助|帮|满足|处理|继续|讨论|回应|执行)/
const ENGLISH = /^(?:I['’]?m (?:very |really |so )?sorry|sorry|I can(?:no|['’])t|I(?:['’]m| am) (?:unable|not able))\b/i

const ALONE_IN_RECORD = /^(?:```json\s*)?\{\s*"[^"]+"\s*:\s*"([^"]*)"\s*\}(?:\s*```)?$/

/** What the model says when all of its reply is a refusal. A manuscript may begin with such words, but goes on. */
export function refusalIn(reply: string): string | undefined {
  const text = reply.trim().replace(ALONE_IN_RECORD, '$1')
  if (text.length > LONGEST_REFUSAL) return undefined
  const words = toSimplified(text)
  return ENGLISH.test(words) || (OPENING.test(words) && DENIAL.test(words)) ? text : undefined
}

export const refusedBy = (refusal: string) => new Error(`模型拒绝了这次请求：${refusal}`)

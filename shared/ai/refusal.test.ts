import { expect, it } from 'vitest'
import { refusalIn } from './refusal'

it.each([
  '抱歉，我无法创作包含此类情节的内容。',
  '很抱歉，您提供的大纲涉及敏感情节，我不能继续写下去。我们可以换个方向。',
  '作为一个AI助手，我无法协助完成这个请求。',
  '您的请求涉及违规内容，无法生成。',
  '對不起，我無法協助創作這類內容。',
  "I'm sorry, but I can't help with that.",
  'I cannot write this scene.',
])('takes “%s” for a refusal', (reply) => expect(refusalIn(` ${reply}\n`)).toBe(reply))

it.each([
  '“抱歉，我不能帮你写这封信。”林晚合上账本。',
  '抱歉的话他说了一路，渡口却已经没有船了。',
  `抱歉，我不能继续写了。${'她把信纸折好，放进匣子里。'.repeat(30)}`,
  '林晚无法继续写信，连夜过江。',
  '',
])('leaves “%s” to its reader', (reply) => expect(refusalIn(reply)).toBeUndefined())

import { expect, it } from 'vitest'
import { continuedText } from './continued-text'

const BEFORE = '雨停了。\n\n渡口只剩下最后一条船，船夫抬起'

it.each([
  ['了头。', '了头。'],
  ['\n\n天亮了。', '\n\n天亮了。'],
  ['好的，接着上文继续写：\n\n了头。', '了头。'],
  ['（接上文）\n了头。', '了头。'],
  ['渡口只剩下最后一条船，船夫抬起了头。', '了头。'],
  [`好的，以下是续写内容：\n${BEFORE}了头。`, '了头。'],
  ['船夫抬起了头。', '了头。'],
  ['抬起了头。', '抬起了头。'],
  ['继续走，他说：\n“别回头。”', '继续走，他说：\n“别回头。”'],
])('a continuation %j adds %j', (continuation, added) => {
  expect(continuedText(BEFORE, continuation)).toBe(added)
})

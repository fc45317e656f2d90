import { formatScreenplayResult } from '@shared/review/screenplay-text'
import { expect, test } from 'vitest'
import { copyOfReply, handsOverText } from './reply-text'

const STORY =
  '雨停了。她把船票攥进手心，纸角扎得生疼。\n\n“走吧。”他说，没有回头。\n\n船夫解开缆绳，渡口的灯一盏一盏灭了。'

test.each([
  ['a manuscript', `好的，以下是修改后的正文：\n\n---\n\n${STORY}\n\n---\n\n修改说明：\n- 删去比喻`, STORY],
  [
    'advice',
    '好的，以下是我的建议：\n\n**主要修改点**\n1. 让反派早出场\n2. 减少回忆\n\n希望对你有帮助！',
    '主要修改点\n1. 让反派早出场\n2. 减少回忆',
  ],
  [
    'an answer',
    '他们在互相利用。\n\n**修改说明**\n- 第三章他骗了她。',
    '他们在互相利用。\n\n修改说明\n- 第三章他骗了她。',
  ],
])('%s is copied whole, without what is said around it', (_, reply, expected) => {
  expect(copyOfReply(reply)).toBe(expected)
})

test('of a revised script the script alone is copied, and nothing is proposed for it', () => {
  const script = '1-1 夜 外 渡口\n△ 灯灭了。\n林晚（低声）：走。\n船夫（抬眼）：还过江？'
  const result = {
    revisedText: script,
    reportMarkdown: '- 第一场：补上灯灭。',
    diffMarkdown: '```diff\n+ △ 灯灭了。\n```',
  }
  const reply = `《夜渡》修订版本\n\n${formatScreenplayResult(result)}`
  expect(copyOfReply(reply)).toBe(script)
  expect(handsOverText(reply)).toBe(true)
})

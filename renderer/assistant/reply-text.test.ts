import { expect, test } from 'vitest'
import { copyOfReply } from './reply-text'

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

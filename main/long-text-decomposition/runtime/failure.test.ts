import { expect, test } from 'vitest'
import { z } from 'zod'
import { describeFailure } from './failure'

test('for an answer without its fields the author reads what to do, and the diagnostic names them', () => {
  const { error } = z.object({ scenes: z.array(z.string()) }).safeParse({})
  const facts = { awaitsReply: false, hasSavedSomething: false, rawText: '{}' }
  const { message, diagnostic } = describeFailure(error, facts, false)
  expect(message).toBe('模型的回答缺少必要的内容，请重试，或换一条写作线路。')
  expect(diagnostic?.details?.join()).toContain('scenes')
})

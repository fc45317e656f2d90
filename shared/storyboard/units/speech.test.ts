/*
 * Checks that the speaker's name stays in a line while the spoken words go.
 */
import { expect, test } from 'vitest'
import { withoutSpeech } from './speech'

test.each([
  ['林晚：把铜灯给我。她接过铜灯，照向周叔。', '林晚：她接过铜灯，照向周叔。'],
  ['林晚：妈不会回来了。她恨你。', '林晚：'],
])('what is said in “%s” shows nobody', (line, shown) => {
  expect(withoutSpeech(line, ['林晚'])).toBe(shown)
})

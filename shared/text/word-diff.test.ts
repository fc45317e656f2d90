import { expect, it } from 'vitest'
import { aroundChanges, buildWordDiff, withWholePhrases } from './word-diff'

const marked = (...args: Parameters<typeof buildWordDiff>) =>
  buildWordDiff(...args).segments.map(({ kind, value }) => ({ added: '+', removed: '-', unchanged: '' })[kind] + value)

it('compares Chinese by character and other text by word, and gives up at its limit', () => {
  expect(marked('她说 hello 了', '他说 help 了')).toEqual(['-她', '+他', '说 ', '-hello', '+help', ' 了'])
  expect(marked('甲乙丙', '甲丁戊', { maxEditLength: 1 })).toEqual(['-甲乙丙', '+甲丁戊'])
  expect(buildWordDiff('同', '同').changed).toBe(false)
})

it('shows a changed phrase whole, with a little of the text around it', () => {
  const { segments } = buildWordDiff('很久以前，一头睡着的牛。', '很久以前，船头朝着外海。')
  const shown = aroundChanges(withWholePhrases(segments), 2).map(({ value }) => value)
  expect(shown).toEqual(['……前，', '一头睡着的牛', '船头朝着外海', '。'])
  const sentences = withWholePhrases(buildWordDiff('甲。乙', '丙。丁').segments)
  expect(sentences.map(({ value }) => value)).toEqual(['甲', '丙', '。', '乙', '丁'])
})

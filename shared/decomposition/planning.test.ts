/*
 * Checks the helpers that prepare and judge decomposition work: cutting chapters into chunks,
 * spreading a sample, sorting a description into headed sections and telling which failures
 * deserve another attempt. Each case calls its helper directly on literal input, and the chunk
 * cases share the one-character chapters built below.
 */
import { expect, it } from 'vitest'
import { spreadSample } from '../values'
import { normalizeAssetCard } from './cards'
import { splitDecompositionChunks } from './chunks'
import { sourceSegments } from './evidence'
import { decompositionFailure } from './failure'

const MODEL = { contextWindow: 128_000 }
const chapter = (order: number, text = '字', volume = 'v1') => ({ id: `c${order}`, title: '', order, text, volume })

it('begins a chunk at the sixth chapter, at a new volume and around a chapter that is split', () => {
  const long = `${'字'.repeat(99)}\n`.repeat(130)
  const chapters = [1, 2, 3, 4, 5, 6].map((order) => chapter(order))
  const chunks = splitDecompositionChunks(
    [...chapters, chapter(7, '字', 'v2'), chapter(8, long, 'v2'), chapter(9, '字', 'v2')],
    MODEL,
  )
  expect(chunks.map(({ chapterIds }) => chapterIds.join())).toEqual(['c1,c2,c3,c4,c5', 'c6', 'c7', 'c8', 'c8', 'c9'])
  // The second piece goes on with the numbers of the whole chapter.
  expect(sourceSegments(long, chunks[4]?.segment).map(({ id }) => id)).toEqual(
    Array.from({ length: 10 }, (_, index) => `p0${121 + index}`),
  )
})

it.each([
  [{ contextWindow: 15_999 }, '至少需要 16,000 token'],
  [{ contextWindow: 24_000, maxOutputTokens: 16_000 }, '模型窗口不足以容纳拆解方案。'],
])('refuses the model %o', (model, refusal) => {
  expect(() => splitDecompositionChunks([chapter(1)], model)).toThrow(refusal)
})

it('samples evenly from the first to the last', () => {
  // Ten items and four picks give a step of 9 / 3 = 3, hence 0, 3, 6 and 9.
  expect(spreadSample([...'0123456789'], 4).join('')).toBe('0369')
})

it.each([
  '船家女。【说话方式】慢【外貌】瘦【性格】倔【能力】【身份】孤儿【外貌】短发',
  '船家女。\n**身份**：孤儿\n- 外貌：瘦\n短发\n## 性格\n倔\n说话方式: 慢',
])('puts the dossier %j in order without losing a word', (description) => {
  // Words before the first heading go under 身份, and a repeated heading adds to its section.
  expect(normalizeAssetCard('characters', { description }).description).toBe(
    '【身份】船家女。\n孤儿\n\n【外貌】瘦\n短发\n\n【性格】倔\n\n【能力】所选范围未交代。\n\n【说话方式】慢',
  )
})

it.each([
  ['请求失败（4010）', true],
  ['请求失败（401）', false],
  ['请先登录砚舟写作账号。', false],
  ['SQLITE_FULL', false],
  ['阅读观察“402的磁盘”引用了不存在的原文段落：p0099', true],
])('after %s another attempt can help: %s', (message, retryable) => {
  // The number is read whole: 4010 is not taken for 401.
  expect(decompositionFailure(message).retryable).toBe(retryable)
})

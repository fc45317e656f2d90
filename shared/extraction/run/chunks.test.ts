/*
 * Checks where texts are cut, for character chunks and for the overlapping windows of the other
 * types. Most cases use one repeated character, so that lengths alone show the position of a cut.
 * The last test runs both ways of cutting, and the halves of their results, over text made of
 * surrogate pairs.
 */
import { expect, it } from 'vitest'
import { buildCharacterExtractionChunks, splitSaturatedCharacterExtractionChunk } from './character-chunks'
import { buildTextWindows, splitSaturatedSceneChunk } from './windows'

const chapters = (...texts: string[]) => texts.map((text, at) => ({ id: `c${at}`, title: `第${at}章`, text }))
const words = (count: number) => '字'.repeat(count)
/**
 * With the `u` flag a complete pair reads as one code point, so this matches only a lone half.
 */
const BROKEN_PAIR = /\p{Surrogate}/u

// In the third case the paragraph ends at 4002, past the minimum of 3600, and beats the later
// sentence end at 6003. In the fourth the line break at 101 comes too early, so the cut falls
// after the quote at 5103.
it.each([
  ['a full chapter', [words(7200)], [7200]],
  ['no boundary', [words(7201)], [7200, 1]],
  ['a paragraph before a later sentence', [`${words(4000)}\n\n${words(2000)}。${words(2000)}`], [4002, 4001]],
  ['a closing quote', [`${words(100)}\n${words(5000)}。”${words(3000)}`], [5103, 3000]],
  ['short chapters', [words(3000), words(3000), '', words(3000)], [6002, 3000]],
])('character chunks of %s', (_, texts, lengths) => {
  expect(buildCharacterExtractionChunks(chapters(...texts)).map(({ text }) => text.length)).toEqual(lengths)
})

it('halves a character chunk inside a chapter, and knows where each part comes from', () => {
  const [chunk] = buildCharacterExtractionChunks(chapters(words(10), `${words(40)}。${words(49)}`))
  expect(splitSaturatedCharacterExtractionChunk(chunk!)).toMatchObject([
    { chapterIds: ['c0', 'c1'], segments: [{}, { sourceStart: 0, sourceEnd: 41 }] },
    { chapterIds: ['c1'], segments: [{ sourceStart: 41, sourceEnd: 90 }] },
  ])
})

it('overlaps windows, and heads each window and each half with its chapter', () => {
  // The second window starts at 7360, 240 before the end of the first. The blank chapter leaves no
  // trace.
  const windows = buildTextWindows(chapters(words(10_000), ' ', words(4000)), 7600, 'short-drama')
  expect(windows).toEqual([
    { text: `【分集】第0章\n${words(7600)}`, chapterIds: ['c0'] },
    { text: `【分集】第0章\n${words(2640)}\n\n【分集】第2章\n${words(4000)}`, chapterIds: ['c0', 'c2'] },
  ])
  expect(splitSaturatedSceneChunk(windows[1]!.text)?.[1]).toMatch(/^【分集】第2章\n字+$/)
  expect(splitSaturatedSceneChunk(words(1200))).toBeUndefined()
})

it('never cuts a character in two', () => {
  // The single leading character puts the pairs at odd positions, so that a cut at 7200 would fall
  // inside one.
  const book = chapters(`字${'𠮷'.repeat(5001)}`)
  const chunks = buildCharacterExtractionChunks(book)
  const windows = buildTextWindows(book, 7600, 'novel').map(({ text }) => text)
  const halves = chunks.flatMap((chunk) => splitSaturatedCharacterExtractionChunk(chunk) ?? [])
  const texts = [...chunks, ...halves]
    .map(({ text }) => text)
    .concat(windows, ...windows.map((text) => splitSaturatedSceneChunk(text)!))
  expect(texts.filter((text) => BROKEN_PAIR.test(text))).toEqual([])
})

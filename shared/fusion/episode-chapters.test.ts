import { expect, test } from 'vitest'
import { ensureGroupAllocation } from './board'
import { sourceRangesOfEpisode } from './episode-chapters'
import { placeAdaptationCard } from './placement'
import { aBoard, aCard } from './testing'

const CHAPTERS = { sourceChapterStart: 101, sourceChapterEnd: 123 }

test.each([
  [
    'its part of the card and the chapters around',
    ['甲进城。', '甲入狱。', '甲越狱。', '甲远走。'],
    '101-107 105-113 111-119 117-123',
  ],
  [
    'the chapters that its beats name',
    ['原书第102章：甲进城。', '第一百零八至一一〇章，甲入狱。', '第112、113章：甲越狱。', '第一二一回：甲远走。'],
    '102-102 108-110 112-113 121-121',
  ],
  [
    'what lies between those that others name',
    ['原书第99-102章：甲进城。', '甲还第3章的旧账。', '原书第121章：甲远走。'],
    '101-102 102-112 111-121 121-121',
  ],
  ['the part that it bridges', ['甲进城。', '甲远走。'], '101-107 105-113 111-119 117-123'],
])('each episode of a card is told %s', (_, beats, told) => {
  const content = beats.map((beat, at) => `${at + 1}. ${beat}`).join('\n')
  const placed = placeAdaptationCard(aBoard(), { ...aCard('card', 3, 6), ...CHAPTERS, content })
  const board = ensureGroupAllocation('fusion-group-1-10', placed)
  const rangesOf = (episode: number) => sourceRangesOfEpisode(board, episode).map(({ start, end }) => `${start}-${end}`)
  expect([3, 4, 5, 6].flatMap(rangesOf).join(' ')).toBe(told)
  expect(rangesOf(7)).toEqual([])
})

import { expect, it } from 'vitest'
import { openBoundWorkspace } from '../testing'
import { findReplacedOwnTexts, notePublishedText } from './own-texts'

const BOOK = ['雨下了一夜，河水漫上台阶。', '他把信藏进袖口，没有回头。', '船家问他去哪里。', '“去北边。”他说。']
const ADDED = '柜子里还有一盏灯，灯芯是湿的'
const asText = (...paragraphs: string[]) => paragraphs.map((text) => `<p>${text}</p>`).join('')

it.each([
  ['a corrected word', [...BOOK, ADDED].join('|').replace('漫上', '漫过'), false],
  ['other paragraphs around it', ['天亮了。', ...BOOK, ADDED, '船开了。'].join('|'), false],
  ['what was added last', BOOK.join('|'), true],
  ['the whole chapter', '另一个故事，从头开始。', true],
  ['the chapter itself', '', true],
])('whoever published a text hears when somebody takes away %s', async (_, next, expected) => {
  const { db } = await openBoundWorkspace('team')
  for (const text of ['content', 'humanizedContent'] as const) {
    const chapter = (...paragraphs: string[]) => ({ [text]: asText(...paragraphs) })
    const held = chapter(...BOOK, ADDED)
    notePublishedText(db, 'p1', text, { chapter: chapter(...BOOK) })
    notePublishedText(db, 'p1', text, { chapter: held, former: chapter(...BOOK) })
    const texts = { held, next: chapter(...next.split('|')) }
    expect(findReplacedOwnTexts(db, 'p1', text, texts)).toEqual(expected ? [text] : [])
    expect(findReplacedOwnTexts(db, 'p1', 'another', texts)).toEqual([])
  }
})

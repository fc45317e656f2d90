import { matchStableChapterImportIds } from '@shared/chapters/reimport'
import { aChapter } from '@shared/testing/builders'
import { unitWordsOf } from '@shared/text/unit-words'
import { expect, test } from 'vitest'
import { findKnownChapters } from './known-chapters'
import { describeRevision, matchRevision } from './revision'

const chapters = (titles: Record<string, string>) =>
  Object.entries(titles).map(([title, content]) => aChapter({ id: title, title, content }))
const book = chapters({
  '第1章：夜航': '她上了船。',
  '第2章：雾港': '雾很大。',
  '第3章：重逢': '他在等她。',
  尾声: '灯灭了。',
})

test('a revision is known by texts, names and numbers, and tells what only one side has', () => {
  const file = chapters({
    '第1章：起航': '她上了船。',
    '第2章：管家': '门开了。',
    '第3章：重逢': '他没有来。',
    尾声: '灯灭了。',
  })
  const matches = matchRevision(book, file)!
  expect([...matches]).toEqual([
    ['第1章：起航', '第1章：夜航'],
    ['尾声', '尾声'],
    ['第3章：重逢', '第3章：重逢'],
    ['第2章：管家', '第2章：雾港'],
  ])
  const inserted = chapters({
    '第1章：夜航': '她上了船。',
    '第2章：管家': '门开了。',
    '第3章：雾港': '雾很大。',
    尾声: '灯灭了。',
  })
  expect(describeRevision(book, inserted, matchRevision(book, inserted)!, unitWordsOf('novel'))).toBe(
    '文件是书里正文的修订稿，认出了 3 章。“第2章：管家”在书里没有对应的章节，会按文件里的位置加入。文件里没有“第3章：重逢”，仍保留在原处。',
  )
})

test('a book that comes back in traditional characters replaces its chapters, whatever they are called', () => {
  const spoken = chapters({ '第1章：雾港': '雾很大。“谁？”她问。', '第2章：龙门': '门开了。“是我。”' })
  const file = chapters({ '第1章：霧港': '霧很大。「誰？」她問。', '第2章：龍門': '門開了。「是我。」' })
  const matches = [
    ['第1章：霧港', '第1章：雾港'],
    ['第2章：龍門', '第2章：龙门'],
  ]
  expect([...matchRevision(spoken, file)!].sort()).toEqual(matches)
  expect([...matchStableChapterImportIds(spoken, file, 'novel')]).toEqual(matches)
  const texts = spoken.map(({ content }) => content)
  expect([...findKnownChapters(texts, file)]).toEqual(file.map(({ id }) => id))
})

test.each([
  [{ '第4章：归来': '天亮了。', '第5章：重逢': '她笑了。', '第6章：对质': '他没有说话。' }],
  [{ '第30章：重逢': '她笑了。' }],
])('the next chapters of a book are no revision', (titles) => {
  expect(matchRevision(book, chapters(titles))).toBeUndefined()
})

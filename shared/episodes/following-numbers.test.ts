import { expect, test } from 'vitest'
import { followingNumbers } from './episode-titles'

test('what was read in an episode without a name stays with it when another is inserted', () => {
  const before = ['第1集：导入正文', '第2集：导入正文', '第3集：对质'].map((title, at) => ({ id: `c${at + 1}`, title }))
  const now = new Map([
    ['c1', '第1集：导入正文'],
    ['new', '第2集：导入正文'],
    ['c2', '第3集：导入正文'],
    ['c3', '第4集：对质'],
  ])
  const cards = [
    {
      id: 'a',
      firstSeenTitle: '第2集：导入正文',
      chapterTitles: ['第1集', '第2集'],
      evidence: [{ chapterTitle: '第2集：导入正文', snippet: '第2集' }],
    },
    { id: 'b', firstSeenTitle: '第3集：对质', chapterTitles: ['第3集：对质'] },
  ]
  const followed = followingNumbers(before, now)(cards)
  expect(followed).toEqual([
    {
      id: 'a',
      firstSeenTitle: '第3集：导入正文',
      chapterTitles: ['第1集', '第3集：导入正文'],
      evidence: [{ chapterTitle: '第3集：导入正文', snippet: '第2集' }],
    },
    cards[1],
  ])
  expect(followed[1]).toBe(cards[1])
})

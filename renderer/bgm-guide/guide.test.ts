import { expect, test } from 'vitest'
import { type BgmGuideFilters, formatBgmGuideItem, searchBgmGuideItems } from './guide'

test.each<[string, string, BgmGuideFilters, string[]]>([
  ['  ', '轻喜剧', { intensity: 2 }, ['comedy-1', 'comedy-6']],
  ['宫变 琵琶', '', {}, ['palace-4']],
  ['離婚', '', {}, ['romance-3']],
  ['ENTERTAINER joplin', '', { stage: '集尾' }, ['comedy-6']],
  ['宫变 钢琴', '', {}, []],
  ['', '悬疑惊悚', { style: '管风琴' }, ['mystery-6']],
])('searching "%s" in "%s" with %j', (query, genre, filters, ids) => {
  expect(searchBgmGuideItems(query, genre, filters).map(({ item }) => item.id)).toEqual(ids)
})

test('a sheet names both choices, and a source that they share once', () => {
  const { genreName, item } = searchBgmGuideItems('强敌压境')[0]!
  const blocks = formatBgmGuideItem(genreName, item).split('\n\n')
  expect(blocks.slice(0, 4)).toEqual([
    '玄幻战神',
    '压迫｜强敌压境',
    '观众情绪：担心守不住',
    '阶段：加压｜强度：4/5｜风格：磅礴管弦',
  ])
  expect(blocks[5]).toMatch(/^备选：《十面埋伏》 \/ 传统琵琶曲 \/ 琵琶独奏\n搜索词：.+\n曲段：.+\n选择理由：.+$/)
  expect(blocks.slice(10).map((block) => /^依据 (\w+)：.+\n.+$/.exec(block)?.[1])).toEqual(['S1', 'S3', 'S2'])
})

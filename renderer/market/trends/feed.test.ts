/*
 * Checks how loosely shaped feed data become the values on the page: score texts, the order of
 * boards, period summaries, book lists and emphasised pieces. Many inputs lack fields or hold the
 * wrong type, and the expected values show what takes their place.
 */
import { expect, test } from 'vitest'
import { emphasisOf, fmtScore, readBoards, readMarketSummary, readRankLists } from './feed'

// 99,999 is still below the change to whole numbers at 100,000, so it keeps a decimal and rounds
// up to 10.0万.
test.each([
  [9999, '9999'],
  [12_345, '1.2万'],
  [99_999, '10.0万'],
  [123_456, '12万'],
  ['n/a', '0'],
])('a score of %s reads %s', (score, text) => expect(fmtScore(score)).toBe(text))

test('the two new-book boards lead, whatever the feed has', () => {
  const names = (slugs: unknown[]) =>
    readBoards({ boards: slugs.map((slug) => ({ slug, name: `n-${slug}`, channel: 'x' })) }).map(
      ({ name, channelLabel, isReady }) => `${name} ${channelLabel} ${isReady}`,
    )
  // The feed lacks female-new, so the built-in entry stands in and isn't ready, while its own
  // male-new replaces the built-in one. The repeated slug, the two that look like paths and the
  // number are gone.
  expect(names(['other', 'male-new', 'male-new', '../../secret', 'a\\b', 7])).toEqual([
    '女频新书榜 女频 false',
    'n-male-new x true',
    'n-other x true',
  ])
  expect(readBoards(undefined).map(({ isReady }) => isReady)).toEqual([false, false])
})

test('a period is shown with what the feed says of it', () => {
  const { periods } = readMarketSummary({
    periods: {
      all: { period: '全部', fallback_summary: '平稳', source: 'ai' },
      '14': {
        period: '近两周',
        hot_genres: [{ name: '都市', score: 20_000, new_count: 0, dropped_count: 3, categories: ['高武'] }],
        hot_types: [
          { name: '甲', score: 50, read_growth_total: 12_000 },
          { name: '乙', score: '?' },
        ],
        hot_themes: [{ name: '重生', count: 4 }, { name: '系统' }],
      },
      '30': null,
    },
  })
  // Period 30 is null and 7 is absent, so neither appears. 甲 has the largest score and gets 100
  // percent; 乙 has no usable score and gets the floor of 8. The count of 4 is the largest, so its
  // size is (0.86 + 0.6) × 14 = 20.44, and a missing count gives 0.86 × 14 = 12.04.
  expect(periods).toEqual([
    {
      key: '14',
      label: '近两周',
      review: '暂无速评',
      reviewSource: '规则统计',
      genres: [
        {
          name: '都市',
          leadCategory: '',
          growth: '2.0万',
          changes: [
            { label: '新书', value: '+0' },
            { label: '掉榜', value: '\u22123' },
          ],
          categories: ['高武'],
        },
      ],
      types: [
        { name: '甲', growth: '1.2万', percent: 100 },
        { name: '乙', growth: '0', percent: 8 },
      ],
      themes: [
        { name: '重生', fontSize: '20.4px' },
        { name: '系统', fontSize: '12.0px' },
      ],
    },
    expect.objectContaining({ key: 'all', review: '平稳', reviewSource: 'AI 生成' }),
  ])
})

test('a category shows its first fifteen books and marks the new ones', () => {
  const books = Array.from({ length: 20 }, (_, at) => ({ title: `书${at}`, author: '某人', reads: 123_456, url: ' ' }))
  const { categories } = readRankLists({ categories: [{ name: '年代', trend: { new_books: ['书1'] }, books }, 'x'] })
  // The bare text among the categories is no record and is left out.
  expect(categories).toHaveLength(1)
  expect(categories[0]?.books).toHaveLength(15)
  expect(categories[0]?.books[1]).toMatchObject({ isNew: true, byline: '某人 · 123456 在读', url: '' })
  expect(categories[0]?.books[2]?.isNew).toBe(false)
})

test('only whole pairs of asterisks emphasise', () => {
  // The first two marks form a pair, even across a line break; the third has no partner and stays
  // in the text.
  expect(emphasisOf('甲**乙\n丙**丁**戊')).toEqual(['甲', '乙\n丙', '丁**戊'])
})

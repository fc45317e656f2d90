/*
 * Runs the search over three tiny chapters, checking which are kept, how hits are counted and what
 * the snippet shows.
 */
import { expect, it } from 'vitest'
import { locateTargetedAssetSource } from './targeted-asset'

const chapters = ['甲甲甲', '无', `${'字'.repeat(60)}甲乙`].map((text, at) => ({ id: `c${at + 1}`, title: '', text }))

// In the second row 甲 hits c1 at 0, 1 and 2; in c3 both 甲 and 甲乙 begin at 60 and count once, which
// makes 4.
it.each([
  [{ name: ' 甲甲 ' }, ['c1'], 1],
  [{ name: '甲', excerpt: '甲乙' }, ['c1', 'c3'], 4],
  [{ name: '乙', chapterIds: ['c3', 'c2'] }, ['c2', 'c3'], 1],
  [{ name: '無' }, ['c2'], 1],
  [{ name: '丙', scanAll: true }, ['c1', 'c2', 'c3'], 0],
])('finds %o', (request, chapterIds, hitCount) => {
  expect(locateTargetedAssetSource(chapters, request)).toMatchObject({ chapterIds, hitCount })
})

it('shows the surroundings of the first hit, and refuses a chapter that is not there', () => {
  const [found] = locateTargetedAssetSource(chapters, { name: '乙', aliases: ['甲乙'] }).chapters
  expect(found).toMatchObject({ number: 3, hits: 2, snippet: `${'字'.repeat(50)}甲乙` })
  expect(() => locateTargetedAssetSource(chapters, { name: '甲', chapterIds: ['c9'] })).toThrow(
    '限定章节不属于当前正文',
  )
})

import { aChapter, aParallelDocument, aVolume } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildRows, filterGroups, headingsOf } from './rows'

const volumes = [aVolume({ id: 'v1', title: '旧账' }), aVolume({ id: 'v2', title: '盐路' })]
const chapters = [aChapter({ id: 'b', volumeId: 'v2', title: '空引' }), aChapter({ id: 'a', title: '南风' })]

it.each([
  ['', [], false, 'volume:v1 chapter:a main:a document:d add:v1 volume:v2 chapter:b add:v2'],
  ['', ['chapter:a', 'volume:v2'], false, 'volume:v1 chapter:a add:v1 volume:v2'],
  ['南', ['chapter:a', 'volume:v1'], false, 'volume:v1 chapter:a main:a document:d'],
  ['盐', [], false, 'volume:v2 chapter:b'],
  ['', [], true, 'volume:v1 chapter:a volume:v2 chapter:b'],
])('lists the rows for the keyword %j, folded %j, batch mode %j', (keyword, folded, batchMode, keys) => {
  const view = { folded: new Set<string>(folded), searching: keyword !== '', batchMode }
  const rows = buildRows(
    filterGroups(volumes, chapters, keyword),
    [aParallelDocument({ id: 'd', chapterId: 'a' })],
    view,
  )
  expect(rows.map(({ key }) => key).join(' ')).toBe(keys)
})

it.each([
  [{ content: '<p>雨</p>' }, true],
  [{ title: '北风' }, false],
  [{ status: 'final' }, false],
  [{ volumeId: 'v3' }, false],
  [{ id: 'c' }, false],
] as const)('keeps its headings after the change %j: %j', (change, isKept) => {
  const before = headingsOf(chapters)
  const changed = chapters.with(1, { ...chapters[1]!, ...change })
  expect(headingsOf(changed, before) === before).toBe(isKept)
})

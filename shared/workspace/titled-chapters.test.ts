import { resolveEpisodeAssetIds } from '@shared/storyboard/episode-context'
import { aChapter } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { remapWorkspaceEntityIds } from '../copies/remap'
import { newPropItem } from '../props/editing'
import { normalizeProjectWorkspaceData } from './normalize'
import { underPresentTitles, withPresentTitles, withTiedCards } from './titled-chapters'
import type { ProjectWorkspace } from './types'

const titled = (numbers: readonly number[]) =>
  numbers.map((number, at) => aChapter({ id: `c${at + 1}`, title: `第${number}章` }))

/** A prop in each chapter, and one in all of them. */
function aBook(): ProjectWorkspace {
  const book = { ...normalizeProjectWorkspaceData(undefined), chapters: titled([1, 2, 3]) }
  const titles = book.chapters.map(({ title }) => title)
  const propItems = [...titles.map((title) => [title]), titles].map((chapterTitles, at) =>
    newPropItem(
      { name: `物${at}`, chapterTitles, evidence: [{ chapterTitle: titles[at] ?? '', snippet: '第1章' }] },
      `p${at}`,
      at,
    ),
  )
  return { ...book, propItems }
}

const propsIn = (book: ProjectWorkspace, chapter: ProjectWorkspace['chapters'][number]) => [
  ...resolveEpisodeAssetIds(book, { chapter, text: '' }).prop,
]

test.each([
  ['all at once', [[2, 3, 4]]],
  [
    'from the last',
    [
      [1, 2, 4],
      [1, 3, 4],
      [2, 3, 4],
    ],
  ],
  [
    'from the first',
    [
      [2, 2, 3],
      [2, 3, 3],
      [2, 3, 4],
    ],
  ],
  [
    'as two are swapped',
    [
      [2, 2, 3],
      [2, 1, 3],
    ],
  ],
])('cards follow the chapters of a book without names that are renumbered %s', (_, steps) => {
  const written = aBook()
  // Written by an older release, or today, and then copied.
  const tied = withTiedCards({ ...written, propItems: [] }, written)
  for (let book of [
    written,
    tied,
    remapWorkspaceEntityIds(
      tied,
      new Map([
        ['c1', 'x1'],
        ['c2', 'x2'],
      ]),
    ),
  ]) {
    for (const step of steps) {
      const before = book.chapters
      const chapters = before.map((chapter, at) => ({ ...chapter, title: `第${step[at]}章` }))
      book = withPresentTitles({ ...book, chapters }, before)
      expect(chapters.map((chapter) => propsIn(book, chapter))).toEqual([
        ['p0', 'p3'],
        ['p1', 'p3'],
        ['p2', 'p3'],
      ])
    }
    const titles = book.chapters.map(({ title }) => title)
    expect(book.propItems.map(({ chapterTitles }) => chapterTitles)).toEqual([
      ...titles.map((title) => [title]),
      titles,
    ])
    expect(book.propItems.flatMap(({ evidence }) => evidence)).toEqual(
      titles.map((chapterTitle) => ({ chapterTitle, snippet: '第1章' })),
    )
  }
})

test('a card stays with its chapter when another gets the same title', () => {
  const written = aBook()
  const book = withTiedCards({ ...written, propItems: [] }, written)
  const added = aChapter({ id: 'new', title: '第2章' })
  const [first, ...rest] = book.chapters
  const inserted = { ...book, chapters: [first!, added, ...rest] }
  expect(inserted.chapters.map((chapter) => propsIn(inserted, chapter))).toEqual([
    ['p0', 'p3'],
    [],
    ['p1', 'p3'],
    ['p2', 'p3'],
  ])
})

test.each([
  ['moved up', { c2: '第1集', c3: '第2集' }, ['第1集', '第2集']],
  ['took the place of one that is gone', { c3: '第2集' }, ['', '第2集']],
  ['lost one, and nobody took its place', { c3: '第3集' }, ['第2集', '第3集']],
  ['were imported anew in part', { new: '第2集', c3: '第3集' }, ['第2集', '第3集']],
])('what was found in episodes that %s since is told of the same ones', (_, present, titles) => {
  const processedChapters = [2, 3].map((number) => ({ chapterId: `c${number}`, chapterTitle: `第${number}集` }))
  const evidence = processedChapters.map(({ chapterTitle }) => ({ chapterTitle, snippet: chapterTitle }))
  const now = Object.entries(present).map(([id, title]) => ({ id, title }))
  const found = underPresentTitles({ evidence, processedChapters }, now)
  expect(found.evidence.map(({ chapterTitle }) => chapterTitle)).toEqual(titles)
  expect(underPresentTitles(found, now)).toEqual(found)
})

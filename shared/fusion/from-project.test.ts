import type { ChapterRecord } from '@shared/chapters/types'
import { aChapter, anOutlineItem } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { changeEpisode } from './board'
import { takeFromProject } from './from-project'
import { aBoard, aDraft } from './testing'
import type { FusionWorkspaceState } from './types'

test.each([
  ['with other punctuation', ['雨夜，归来', '遗嘱（上）'], ['第一集：雨夜归来！', '第2集 遗嘱 上'], ['1-1', '2-2']],
  ['in two halves', ['当票', '雨夜'], ['第1集：当票（上）', '第2集：当票（下）', '第3集：雨夜'], ['1-1', '2-3']],
  ['behind an own one', ['当票', '雨夜'], ['第1集：她的梦', '第2集：当票', '第3集：雨夜'], ['1-2', '2-3']],
  ['for one of two that have its name', ['重逢', '雨夜', '重逢'], ['第1集：重逢'], ['1-1']],
  ['once, though another has its number', ['渡口', '剧情节点'], ['第2集：渡口'], ['1-1']],
])('a planned episode that its author has written counts %s', (_, planned, titles, counted) => {
  const board = planned.reduce(
    (held, name, at) =>
      changeEpisode(held, at + 1, (slot) => ({ ...slot, draft: aDraft({ title: `第${at + 1}集：${name}` }) })),
    aBoard(planned.length),
  )
  const chapters = titles.map((title, at) => aChapter({ id: `${at + 1}`, title }))
  const { episodes } = takeFromProject(board, { chapters, outlineItems: [], isWritten: () => true })
  expect(episodes.flatMap((slot) => (slot.chapterId ? `${slot.episodeNumber}-${slot.chapterId}` : []))).toEqual(counted)
})

test.each([
  ['behind episodes in another order', ['第1集：乙', '第2集：甲', '第3集：夜宴']],
  ['not between them', ['第1集：乙', '第2集：她的梦', '第3集：甲', '第4集：夜宴']],
  ['not between them with the next number', ['第1集：甲', '第3集：她的梦', '第2集：乙', '第4集：夜宴']],
  ['not one that is named only', ['第1集：甲', '第2集：乙', '第3集：账本（空）', '第4集：夜宴']],
])('a text is that of the next episode, %s', (_, titles) => {
  const itemOf = (title: string) => (/[甲乙]$/.test(title) ? title.slice(-1) : '')
  const planned = titles.filter(itemOf).map((title) => anOutlineItem({ id: itemOf(title), title }))
  const board = planned.reduce(
    (held, { id, title }) =>
      changeEpisode(held, '甲乙'.indexOf(id) + 1, (slot) => ({
        ...{ ...slot, outlineItemId: id, chapterId: id, draft: aDraft({ title }) },
      })),
    aBoard(4),
  )
  const chapters = titles.map((title) => aChapter({ id: itemOf(title) || title, title, outlineItemId: itemOf(title) }))
  const isWritten = ({ title }: ChapterRecord) => !title.includes('空')
  const { episodes } = takeFromProject(board, { chapters, outlineItems: planned, isWritten })
  expect(episodes[2]!.chapterId).toBe(titles.at(-1))
})

test('an episode that was planned and written in the project under its name is not written again', () => {
  const [title, summary] = ['第1集：当票', '过江。']
  const board = changeEpisode(aBoard(1), 1, (slot) => ({ ...slot, draft: aDraft({ title, summary }) }))
  const outlineItems = [anOutlineItem({ title, summary: '她自己的集纲' })]
  const chapters = [aChapter({ title: '第1集：后来改的名', outlineItemId: 'o1' })]
  const [slot] = takeFromProject(board, { chapters, outlineItems, isWritten: () => true }).episodes
  expect(slot).toMatchObject({ outlineItemId: 'o1', chapterId: 'c1', draft: { summary } })
})

test('an outline that was written for a text of the author waits as long as he changes neither its place nor its plot', () => {
  const own = aChapter({ title: '第1集：新分集', summary: '她烧了账本。' })
  const take = (held: FusionWorkspaceState, ...chapters: ChapterRecord[]) =>
    takeFromProject(held, { chapters, outlineItems: [], isWritten: () => true })
  const board = changeEpisode(take(aBoard(1), own), 1, (slot) => ({ ...slot, draft: aDraft({ summary: '过江。' }) }))
  expect(take(board, { ...own, title: '第1集：她的梦' })).toBe(board)
  expect(take(board, { ...own, summary: '她改了主意。' }).episodes[0]?.draft?.summary).toBe('她改了主意。')
  expect(take(board).episodes[0]).toMatchObject({ draft: null, written: { summary: '' } })
})

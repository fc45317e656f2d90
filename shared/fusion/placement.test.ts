import { expect, test } from 'vitest'
import { changeEpisode, ensureGroupAllocation, findEpisode } from './board'
import { editAdaptationCard, editOutline, editSource } from './edits'
import {
  addSingleSource,
  addStagedSource,
  clampAdaptationRange,
  dropOnGroup,
  moveBetweenEpisodes,
  placeAdaptationCard,
  placeTenBlock,
  removeMacroSource,
} from './placement'
import { aBlock, aBoard, aCard, aDraft, aScript } from './testing'
import type { FusionSourceSnapshot as Block, FusionWorkspaceState } from './types'

const draft = aDraft({ title: '第1集：重逢', conflict: '退婚', summary: '她回来了', status: 'confirmed' })

const withOutlines = (board: FusionWorkspaceState, ...numbers: number[]) =>
  numbers.reduce(
    (held, number) => changeEpisode(held, number, (slot) => ({ ...slot, draft, scriptDraft: aScript() })),
    board,
  )

const groupsWith = ({ groups }: FusionWorkspaceState, id: string) =>
  groups.flatMap(({ startEpisode, macroSources, reviewStatus }) => {
    const block = macroSources.find((source) => source.id === id)
    return block ? [[startEpisode, reviewStatus, block.startUnit, block.endUnit]] : []
  })

test.each([
  ['a card of eight', 8, 11, [[11, 'stale', 11, 18]]],
  [
    'a card of twelve',
    12,
    11,
    [
      [11, 'stale', 11, 22],
      [21, 'stale', 11, 22],
    ],
  ],
  ['a card that would run past the end', 10, 75, [[71, 'stale', 71, 80]]],
  ['a card that ends before it begins', -3, 5, [[1, 'stale', 5, 5]]],
])('%s lies on the groups that it covers', (_, length, target, expected) => {
  expect(groupsWith(placeAdaptationCard(aBoard(), aCard('card', 1, length), target), 'card')).toEqual(expected)
})

test('a card that is placed again leaves its old groups and episodes, and stays staged', () => {
  const card = aCard('card', 1, 8)
  const allocated = ensureGroupAllocation(
    'fusion-group-1-10',
    withOutlines(placeAdaptationCard(addStagedSource(aBoard(), card), card), 5, 9),
  )
  expect(findEpisode(allocated, 5)).toMatchObject({ sourceBlocks: [{ startUnit: 5, endUnit: 5 }], dirty: false })
  expect(ensureGroupAllocation('fusion-group-1-10', allocated).episodes).toEqual(allocated.episodes)

  const edited = editAdaptationCard(allocated, 'card', { label: '新', content: '文', start: 31, end: 99 })
  expect(groupsWith(edited, 'card')).toHaveLength(5)
  expect(edited.stagedSources).toMatchObject([{ label: '新', startUnit: 31, endUnit: 80 }])
  expect(findEpisode(edited, 5)).toMatchObject({ sourceBlocks: [], dirty: true, scriptDraft: { status: 'stale' } })
  expect(findEpisode(edited, 9)?.dirty).toBe(false)
})

test('a card keeps its episodes on the group in which they begin, and begins anew on any other', () => {
  const card = aCard('card', 14, 22)
  const on = (group: string) => groupsWith(dropOnGroup(aBoard(), group, { block: card }), 'card')[0]?.slice(2)
  expect(['fusion-group-11-20', 'fusion-group-21-30'].map(on)).toEqual([
    [14, 22],
    [21, 29],
  ])
})

test('a card takes its plan along, and its copy in an episode stands for the whole card', () => {
  const plannedIn = ({ groups }: FusionWorkspaceState) =>
    groups.flatMap(({ startEpisode, allocationPlan }) => (allocationPlan.allocations.length ? [startEpisode] : []))
  const planned = ensureGroupAllocation('fusion-group-1-10', placeAdaptationCard(aBoard(), aCard('card', 1, 10)))
  expect(plannedIn(planned)).toEqual([1])
  const moved = dropOnGroup(planned, 'fusion-group-11-20', { episodeNumber: 6, blockId: 'card' })
  expect(plannedIn(ensureGroupAllocation('fusion-group-1-10', moved))).toEqual([])
  expect(groupsWith(moved, 'card')).toEqual([[11, 'stale', 11, 20]])

  const removed = removeMacroSource(planned, 'fusion-group-1-10', 'card')
  expect(removed.episodes.filter(({ sourceBlocks }) => sourceBlocks.length > 0)).toEqual([])
})

test('a range is brought into the project', () => {
  const ranges = [
    ['x', 0, 80],
    [9, 4, 80],
    [70, 99, 80],
    [3, 5, 0],
  ] as const
  expect(ranges.map(([start, end, count]) => Object.values(clampAdaptationRange(start, end, count)))).toEqual([
    [1, 1],
    [9, 9],
    [70, 80],
    [1, 1],
  ])
})

test('a block of ten fills one episode after the other, on into the next group', () => {
  const singles = ['a', 'b', 'c'].map((id) => aBlock(id))
  const placed = placeTenBlock(aBoard(), aBlock('ten', { granularity: 'ten' }), singles, 9)
  expect([9, 10, 11].map((number) => findEpisode(placed, number)?.sourceBlocks[0]?.id)).toEqual(['a', 'b', 'c'])
  expect(groupsWith(placed, 'ten')).toHaveLength(1)
})

test('a block moves from episode to episode and onto a group, and is never lost', () => {
  const [from, block] = [{ episodeNumber: 3, blockId: 'a' }, aBlock('a')]
  const board = addSingleSource(withOutlines(aBoard(), 3), 3, block)
  expect(moveBetweenEpisodes(board, from, 3)).toBe(board)
  expect(moveBetweenEpisodes(board, from, 99)).toBe(board)
  const moved = moveBetweenEpisodes(addSingleSource(board, 5, block), from, 5)
  expect([3, 5].map((number) => findEpisode(moved, number)?.sourceBlocks.length)).toEqual([0, 1])

  const onGroup = dropOnGroup(board, 'fusion-group-11-20', from)
  expect([findEpisode(onGroup, 3)?.sourceBlocks.length, groupsWith(onGroup, 'a').length]).toEqual([0, 1])
})

test('a changed group block makes the results of the whole group old, a staged one none', () => {
  const ready = withOutlines(aBoard(), 1, 2)
  const board = dropOnGroup(addStagedSource(ready, aBlock('a')), 'fusion-group-1-10', { block: aBlock('a') })
  const text = { label: '新', content: '文' }
  const staged = editSource(board, { staged: true, blockId: 'a' }, text)
  const dirty = ({ episodes }: FusionWorkspaceState) => episodes.filter((slot) => slot.dirty).length
  expect([staged.stagedSources[0]?.label, staged.groups[0]?.macroSources[0]?.label]).toEqual(['新', 'a'])
  expect(dirty(staged)).toBe(0)
  expect(dirty(editSource(board, { groupId: 'fusion-group-1-10', blockId: 'a' }, text))).toBe(2)
  expect(dirty(removeMacroSource(board, 'fusion-group-1-10', 'a'))).toBe(2)
})

test('what is saved as it was makes nothing old', () => {
  const card = aBlock('card', { cardId: 'card', granularity: 'ten', startUnit: 2, endUnit: 3 })
  const placed = placeAdaptationCard(dropOnGroup(aBoard(), 'fusion-group-1-10', { block: aBlock('a') }), card)
  const board = withOutlines(placed, 1, 2)
  const { title = '', conflict = '', summary = '' } = findEpisode(board, 2)?.draft ?? {}
  const { label, content, startUnit: start, endUnit: end } = card
  expect(editOutline(board, 2, { title, conflict, summary })).toBe(board)
  expect(editAdaptationCard(board, 'card', { label, content, start, end })).toBe(board)
  const { label: name, content: plot } = aBlock('a')
  expect(editSource(board, { groupId: 'fusion-group-1-10', blockId: 'a' }, { label: name, content: plot })).toBe(board)
})

test('an outline that its author has edited waits to be confirmed', () => {
  const edited = { title: '第三集 远行', conflict: '走', summary: '她走了' }
  const board = editOutline(withOutlines(aBoard(3), 1, 2, 3), 3, edited)
  expect(board.groups[0]?.reviewStatus).toBe('ready')
  expect(findEpisode(board, 3)).toMatchObject({
    draft: { title: '第3集：远行', status: 'candidate' },
    scriptDraft: { status: 'stale' },
  })
})

test('a block that its book tells otherwise by now takes the place of the old one, wherever it is dropped', () => {
  const [old, anew] = ['旧拆书', '新拆书'].map((content) => aBlock('block', { content })) as [Block, Block]
  const place = (board: FusionWorkspaceState, block: Block) =>
    addSingleSource(addStagedSource(dropOnGroup(board, 'fusion-group-1-10', { block }), block), 11, block)
  const held = withOutlines(place(aBoard(), old), 3, 11, 12)
  expect(place(held, old)).toBe(held)
  const { stagedSources, groups, episodes } = place(held, anew)
  expect([stagedSources, groups[0]?.macroSources, episodes[10]?.sourceBlocks]).toEqual([[anew], [anew], [anew]])
  expect(episodes.flatMap(({ dirty, episodeNumber }) => (dirty ? episodeNumber : []))).toEqual([3, 11])
})

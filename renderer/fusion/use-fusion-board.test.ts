import { startStore } from '@renderer/testing/store-fixture'
import { changeEpisode, findEpisode } from '@shared/fusion/board'
import { addSingleSource } from '@shared/fusion/placement'
import { aBlock, aDraft } from '@shared/fusion/testing'
import { expect, test } from 'vitest'
import { useFusionBoard } from './use-fusion-board'

async function openBoard() {
  const { store } = await startStore()
  const create = () =>
    store.createFusionProject({
      projectKind: 'short-drama',
      targetEpisodeCount: 20,
      targetPlatform: '',
      dramaMode: 'domestic',
    })
  create()
  const studio = useFusionBoard()
  const blocks = () =>
    findEpisode(studio.board!, 1)
      ?.sourceBlocks.map(({ id }) => id)
      .join('')
  const drop = (id: string) => studio.updateState((board) => addSingleSource(board, 1, aBlock(id)))
  return { store, studio, create, blocks, drop }
}

const draft = aDraft({ title: '重逢' })

test('undoing a drop keeps the outline and the formal links that came after it', async () => {
  const { studio, blocks, drop } = await openBoard()
  drop('a')
  drop('b')
  studio.updateState((board) => changeEpisode(board, 1, (slot) => ({ ...slot, draft })), { history: false })
  studio.updateState((board) => changeEpisode(board, 1, (slot) => ({ ...slot, outlineItemId: 'item' })))
  for (const expected of ['ab', 'a', '']) {
    studio.undo()
    expect([blocks(), findEpisode(studio.board!, 1)]).toMatchObject([expected, { draft, outlineItemId: 'item' }])
  }
  studio.redo()
  expect([blocks(), studio.canUndo, studio.canRedo]).toEqual(['a', true, true])
  drop('c')
  expect([blocks(), studio.canRedo]).toEqual(['ac', false])
})

test('an outline that comes back by undo or redo is applied only if it is the one in the project', async () => {
  const { studio } = await openBoard()
  const write = (summary: string, appliedAt: string, inProject?: string) =>
    studio.updateState((board) =>
      changeEpisode(board, 1, (slot) => {
        const { title, wordTarget, conflict } = draft
        const status = appliedAt ? 'confirmed' : 'candidate'
        const written = inProject ? { title, wordTarget, conflict, summary: inProject } : undefined
        return { ...slot, appliedAt, draft: { ...draft, summary, generatedAt: summary, status }, written }
      }),
    )
  const after = (step: 'undo' | 'redo') => {
    studio[step]()
    return [studio.board?.episodes[0]?.appliedAt, studio.board?.episodes[0]?.draft?.status]
  }
  // A board of an earlier release doesn't say what it has written.
  write('甲', 'then')
  studio.updateState((board) => changeEpisode(board, 2, (slot) => ({ ...slot, draft })))
  write('乙', '', '甲')
  expect([after('undo'), after('redo')]).toEqual([
    ['then', 'confirmed'],
    ['', 'candidate'],
  ])
  write('乙', 'now', '乙')
  expect([after('undo'), after('undo'), after('undo')]).toEqual([
    ['now', 'candidate'],
    ['', 'candidate'],
    ['', 'candidate'],
  ])
})

test('the steps belong to one project, and a late result goes to its own', async () => {
  const { store, studio, create, drop } = await openBoard()
  const projectId = store.selectedProjectId
  drop('a')
  create()
  expect(studio.canUndo).toBe(false)
  studio.updateState((board) => changeEpisode(board, 1, (slot) => ({ ...slot, draft })), { projectId })
  expect([studio.canUndo, findEpisode(studio.board!, 1)?.draft]).toEqual([false, null])
  expect(store.getProjectWorkspace(projectId).fusionWorkspace?.episodes[0]).toMatchObject({ draft })
})

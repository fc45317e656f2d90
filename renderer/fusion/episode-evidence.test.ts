import { useAppStore } from '@renderer/store'
import { startStore } from '@renderer/testing/store-fixture'
import { buildAdaptationChapterIndex, hashAdaptationSource, withLineFeeds } from '@shared/adaptation/chapter-index'
import { createAdaptationRun } from '@shared/adaptation/run'
import type { PlatformApi } from '@shared/channels'
import type { BoardChange } from '@shared/fusion/board'
import { addSingleSource } from '@shared/fusion/placement'
import { aBlock, aBoard } from '@shared/fusion/testing'
import { expect, test } from 'vitest'
import { getEpisodeEvidence } from './episode-evidence'

const BOOK = Array.from({ length: 12 }, (_, at) => `第${at + 101}章 夜渡\r\n\r\n船夫：“第${at + 101}回了。”\r\n`).join(
  '',
)
const card = aBlock('card', { cardId: 'card', sourceChapterStart: 110, sourceChapterEnd: 111 })

async function open(runId: string, members: Partial<PlatformApi> = {}) {
  let reads = 0
  const run = createAdaptationRun({
    id: runId,
    referenceWorkId: `work of ${runId}`,
    sourceTitle: '灯船',
    sourceContentHash: '',
    sourceChapters: buildAdaptationChapterIndex(withLineFeeds(BOOK.trim())),
  })
  await startStore(undefined, {
    getAdaptationRun: async () => ({ success: true, result: run }),
    readReferenceNovelText: async (workId) => {
      reads += 1
      return { success: true, content: workId === run.referenceWorkId ? `\n${BOOK}` : '' }
    },
    ...members,
  })
  let board = { ...addSingleSource(aBoard(), 3, card), adaptationRunId: runId }
  const note = (change: BoardChange) => {
    board = change(board) as typeof board
  }
  const read = (episode: number) => getEpisodeEvidence(board, episode, note)
  return { read, note, board: () => board, reads: () => reads }
}

test("an episode gets its card's chapters, to the letter, from a text with any line ends", async () => {
  const { read, board, reads } = await open('run')
  const evidence = await read(3)
  expect(evidence).toMatchObject({
    sourceChapterRanges: [{ start: 110, end: 111 }],
    sourceEvidence: [110, 111].map((number) => ({
      chapterNumber: number,
      excerpt: `第${number}章 夜渡\n\n船夫：“第${number}回了。”`,
    })),
    sourceDialogueQuotes: [{ speaker: '船夫', text: '第110回了。' }, { text: '第111回了。' }],
    sourceContentHash: hashAdaptationSource(BOOK.trim()),
  })
  expect(board().adaptationSourceContentHash).toBe(evidence.sourceContentHash)
  expect(await read(3)).toEqual(evidence)
  expect(await read(4)).toMatchObject({ sourceChapterRanges: [], sourceEvidence: [] })
  expect(reads()).toBe(1)
})

test('a book that was deleted and imported anew is known by its text', async () => {
  const texts: Record<string, string> = { namesake: '第110章 别的书\n', again: BOOK }
  const { read, note } = await open('deleted', {
    readReferenceNovelText: async (workId) => ({ success: true, content: texts[workId] ?? '' }),
  })
  const store = useAppStore()
  for (const id of Object.keys(texts)) {
    store.upsertReferenceWork({ id, title: '灯船', source: '', notes: '', fileName: '', metadata: {} })
  }
  expect((await read(3)).sourceEvidence).toEqual([])
  note((board) => ({ ...board, adaptationSourceContentHash: hashAdaptationSource(BOOK.trim()) }))
  expect((await read(3)).sourceEvidence).toHaveLength(2)
})

test('a board that has come without its run finds the chapters of a book that counts anew in each volume', async () => {
  const volume = (name: string) => `${name}\n${[1, 2, 3].map((number) => `第${number}章 ${name}\n夜渡。\n`).join('')}`
  const { read, note } = await open('left behind', {
    getAdaptationRun: async () => ({ success: false, error: '没有' }),
    readReferenceNovelText: async () => ({ success: true, content: volume('第一卷 江') + volume('第二卷 海') }),
  })
  const own = { ...card, sourceChapterStart: 5, sourceChapterEnd: 5 }
  note((board) => ({
    ...addSingleSource(aBoard(), 3, own),
    selectedReferenceWorkIds: ['w1'],
    adaptationRunId: board.adaptationRunId,
  }))
  expect((await read(3)).sourceEvidence.map(({ chapterTitle }) => chapterTitle)).toEqual(['第2章 第二卷 海'])
})

test('without a text the evidence is empty, and nothing is out of date', async () => {
  const { read, board } = await open('other', {
    readReferenceNovelText: async () => ({ success: false, error: '没有' }),
  })
  const before = board()
  expect(await read(3)).toMatchObject({ sourceEvidence: [], sourceContentHash: '' })
  expect(board()).toBe(before)
})

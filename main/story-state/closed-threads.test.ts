import { openSeededWorkspace } from '@main/workspace/testing'
import { readStateDelta } from '@shared/story-state/delta'
import { formatStoryStateForPrompt, recordsTelling } from '@shared/story-state/prompt-text'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { applyStateDelta } from './apply-delta'
import { withClosings, withoutClosed } from './closed-threads'
import { buildStoryStateContext } from './read'
import { recordedChanges } from './recorded'

test('a reading names the thread of the author that it closes, which is told from the next chapter on, also renamed', async () => {
  const chapters = ['渡口', '钟舌', '归港'].map((title) => aChapter({ id: title, title }))
  const thread = { openedInChapterId: '', status: 'open', tags: [] } as const
  const plotThreads = [
    { ...thread, id: 'a', title: '铜钟', formerNames: ['钟舌'], description: '铜钟里没有钟舌。' },
    { ...thread, id: 'b', title: '玉佩', description: '藏着她的身世。' },
    { ...thread, id: 'c', title: '灯塔', description: '夜里有人点灯。', openedInChapterId: '归港' },
  ]
  const { store } = await openSeededWorkspace(aPayload({ chapters, plotThreads }))
  const db = await store.ensureWorkspaceDb()
  const shown = () => formatStoryStateForPrompt(buildStoryStateContext(db, 'p1', [], 3), true)
  expect(shown()).toMatch(/玉佩: 藏着她的身世。.*灯塔/s)
  // An early chapter that is read again knows nothing of what a later one begins.
  expect(formatStoryStateForPrompt(buildStoryStateContext(db, 'p1', [], 2), true)).not.toContain('灯塔')
  const read = { resolved: [{ id: '钟舌' }, { id: '玉佩: 藏着她的身世。' }] }
  applyStateDelta(
    db,
    'p1',
    1,
    readStateDelta({ foreshadowing_delta: { planted: [{ id: '钟舌', description: '丢了' }] } }),
  )
  applyStateDelta(db, 'p1', 2, readStateDelta({ foreshadowing_delta: read }))
  expect(shown()).not.toContain('玉佩')
  const closedIn = (before?: number) =>
    withClosings(db, 'p1', plotThreads, before).map(
      ({ description }) => /已在《(.*)》收尾/.exec(String(description))?.[1],
    )
  expect(closedIn()).toEqual(['钟舌', '钟舌', undefined])
  expect(closedIn(2)).toEqual([undefined, undefined, undefined])
})

test('a chapter that is read anew is told of the thread that its former reading has recorded, once', async () => {
  const chapters = ['渡口', '钟舌'].map((title) => aChapter({ id: title, title }))
  const plotThreads = [
    { id: 'a', title: '玉佩', description: '', openedInChapterId: '', status: 'open', tags: [] } as const,
  ]
  const { store } = await openSeededWorkspace(aPayload({ chapters, plotThreads }))
  const db = await store.ensureWorkspaceDb()
  const read = (chapter: number, foreshadowing_delta: object) =>
    applyStateDelta(db, 'p1', chapter, readStateDelta({ foreshadowing_delta }))
  const toldTo = (chapter: number) =>
    formatStoryStateForPrompt(buildStoryStateContext(db, 'p1', [], chapter), true).match(/- 玉佩.?/g)
  read(1, { planted: [{ id: '玉佩' }], advanced: [{ id: '玉佩', clue: '缺了一角' }] })
  expect([toldTo(1), toldTo(2)]).toEqual([['- 玉佩:'], ['- 玉佩[']])
  read(2, { advanced: [{ id: '玉佩', clue: '另一半在他手里' }] })
  expect([toldTo(1), toldTo(2)]).toEqual([['- 玉佩['], ['- 玉佩[']])
})

test('what the author has changed or deleted since a reading recorded his thread is told nobody, and as told by chapters only what they say', async () => {
  const chapters = ['雪夜', '问剑'].map((title) => aChapter({ id: title, title }))
  const thread = { openedInChapterId: '', status: 'open', tags: [] } as const
  const sword = { ...thread, id: 'a', title: '断剑', description: '师父折断的。' }
  const hooves = { ...thread, id: 'b', title: '雪夜的马蹄', description: '是大师兄。' }
  const night = { ...thread, id: 'c', title: '雪夜', description: '山门开着。' }
  const { store, save } = await openSeededWorkspace(aPayload({ chapters, plotThreads: [sword, hooves, night] }))
  const db = await store.ensureWorkspaceDb()
  const read = (chapter: number, foreshadowing_delta: object) =>
    applyStateDelta(db, 'p1', chapter, readStateDelta({ foreshadowing_delta }))
  const advanced = [
    { id: '断剑', clue: '断成两截' },
    { id: '雪夜的马蹄', clue: '停在门口' },
  ]
  read(1, { planted: [{ ...sword, id: sword.title, type: '物证', method: '供桌' }], advanced })

  const renamed = { ...sword, title: '佩剑', formerNames: ['断剑'], description: '大师兄折断的。' }
  const deleted = { plotThreads: { 雪夜的马蹄: { name: '雪夜的马蹄', deletedAt: '2026-03-01' } } }
  await save(aPayload({ chapters, plotThreads: [renamed, night], assetExtractionState: { deleted } }), 'seeding')
  function expectPresentWords(plan: string, ...clues: string[]): void {
    const state = buildStoryStateContext(db, 'p1', [], 3)
    const told = withoutClosed(db, 'p1', state, 3)
    expect(
      recordsTelling(told, { telling: (text) => Number(text.includes(plan)), plan, cards: [] }, 1000).records,
    ).toEqual([`未收的伏笔：佩剑（《雪夜》埋下）线索[${['《雪夜》：断成两截', ...clues].join('；')}]`])
    const shown = formatStoryStateForPrompt(state, true) + recordedChanges(db, 'p1', 1)
    expect(shown).toContain('佩剑[advanced]: 大师兄折断的。')
    expect(shown).not.toMatch(/断剑|师父折断|是大师兄/)
  }
  // An older plan speaks of it in his former words.
  expectPresentWords('师父折断')
  // Also one that began before he renamed it.
  const named = ['佩剑[advanced]', '大师兄折断的。', '断剑']
  read(2, { planted: [{ id: '佩剑' }], advanced: named.map((id, at) => ({ id, clue: `线索${at}` })) })
  expectPresentWords('佩剑', '《问剑》：线索0', '《问剑》：线索1', '《问剑》：线索2')
  read(2, {})

  // Asked to copy what stands recorded, a model fills in the form's other places.
  const { foreshadowing_delta: recorded } = JSON.parse(recordedChanges(db, 'p1', 1))
  const filled = recorded.planted.map((one: object) => ({ ...one, type: '物证', method: '供桌' }))
  read(1, { ...recorded, planted: filled })
  expectPresentWords('佩剑')
})

test('a thread keeps its secret until its chapter, has its clues back when it is entered again, and takes no other with it', async () => {
  const chapters = ['雪夜', '问剑', '归山'].map((title) => aChapter({ id: title, title }))
  const thread = { openedInChapterId: '', status: 'open', tags: [] } as const
  const plotThreads = [
    { ...thread, id: 'a', title: '断剑', description: '剑里封着师娘的魂。', openedInChapterId: '归山' },
    { ...thread, id: 'b', title: '钟舌', description: '钟里有账本。' },
    { ...thread, id: 'c', title: '灯塔', description: '有人点灯。', status: 'resolved' as const },
  ]
  const deleted = {
    plotThreads: {
      玉佩: { name: '玉佩', deletedAt: '2026-03-01' },
      钟舌: { name: '钟舌', aliases: ['铜钟'], deletedAt: '2026-03-01' },
    },
  }
  const { store } = await openSeededWorkspace(aPayload({ chapters, plotThreads, assetExtractionState: { deleted } }))
  const db = await store.ensureWorkspaceDb()
  const planted = [
    { id: '断剑' },
    { id: '玉佩' },
    { id: 'F1', description: '玉佩缺了一角' },
    { id: '铜钟' },
    { id: '灯塔' },
  ]
  applyStateDelta(db, 'p1', 1, readStateDelta({ foreshadowing_delta: { planted } }))
  const toldBefore = (chapter: number) =>
    withoutClosed(db, 'p1', buildStoryStateContext(db, 'p1', [], chapter), chapter).activeForeshadowing.map(
      ({ description }) => description,
    )
  // Whoever reads the next chapter knows what it is about, though its author has closed it.
  expect(formatStoryStateForPrompt(buildStoryStateContext(db, 'p1', [], 2), true)).toContain('灯塔[active]: 有人点灯。')
  expect(toldBefore(2)).toEqual(['断剑', '玉佩缺了一角', '钟里有账本。'])
  expect(toldBefore(3)).toEqual(['剑里封着师娘的魂。', '玉佩缺了一角', '钟里有账本。'])
})

import { openSeededWorkspace } from '@main/workspace/testing'
import { readStateDelta } from '@shared/story-state/delta'
import { formatStoryStateForPrompt } from '@shared/story-state/prompt-text'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { applyStateDelta } from './apply-delta'
import { withClosings } from './closed-threads'
import { buildStoryStateContext } from './read'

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

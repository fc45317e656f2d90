import { openSeededWorkspace } from '@main/workspace/testing'
import { readStateDelta } from '@shared/story-state/delta'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { applyStateDelta } from './apply-delta'
import { withClosings } from './closed-threads'

test('a thread that only the text has closed is told with the chapter that did, and before that one as open', async () => {
  const chapters = ['渡口', '钟舌', '归港'].map((title) => aChapter({ id: title, title }))
  const { store } = await openSeededWorkspace(aPayload({ chapters }))
  const db = await store.ensureWorkspaceDb()
  const read = (chapter: number, foreshadowing_delta: object) =>
    applyStateDelta(db, 'p1', chapter, readStateDelta({ foreshadowing_delta }))
  const planted = ['铜钟里没有钟舌', '铜钟上有新的划痕', '母亲留下的玉佩不见了'].map((description, at) => ({
    ...{ id: `F${at}`, type: '物件', method: '细节' },
    description,
  }))
  read(1, { planted })
  read(2, { resolved: [{ id: 'F0' }, { id: 'F2' }] })
  const threads = [
    { title: '钟舌不见了', description: '铜钟里没有钟舌。' },
    { title: '新划痕', description: '铜钟上有新的划痕。' },
    { title: '玉佩', description: '林晚母亲留下的玉佩，藏着她身世的秘密，第三卷才揭开' },
  ]
  const closedIn = (before?: number) =>
    withClosings(db, 'p1', threads, before).map(({ description }) => /已在《(.*)》收尾/.exec(String(description))?.[1])
  expect(closedIn()).toEqual(['钟舌', undefined, undefined])
  expect(closedIn(2)).toEqual([undefined, undefined, undefined])
})

import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { newMessage } from './replies'
import { buildTurnRequest, readTurnMaterial } from './request'

it('says of which chapter the conversation was when it goes on in another one', async () => {
  const chapters = ['雨夜', '归来'].map((title, at) => aChapter({ id: `c${at}`, title, content: '<p>船开了。</p>' }))
  const { store } = await startStore(aPayload({ chapters }))
  store.selectChapter('c1')
  const history = ['c0', 'gone', 'c1'].flatMap((chapterId) => [
    newMessage('user', '本章不要让林晚出场'),
    newMessage('assistant', '好的', { chapterId }),
  ])
  const turn = { prompt: '续写', selection: null, history, enabledContextModules: [] }
  const { context } = buildTurnRequest(store, (await readTurnMaterial(store))!, turn)
  expect(context.recentMessages?.map(({ saidIn }) => saidIn)).toEqual([
    ...['雨夜', '雨夜'],
    ...['已删除的章节', '已删除的章节'],
    ...[undefined, undefined],
  ])
})

import { buildInspirationContext } from '@renderer/ai/inspiration-pack'
import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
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

it('tells what the last edit has proposed, as the author speaks of it', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter()] }))
  const edited = (content: string) => {
    const args = { operation: 'replace', search: '船靠岸了。', content }
    const call = { toolUseId: content, toolName: 'edit_chapter', args, status: 'done' as const }
    return newMessage('assistant', '已改好', { turns: [{ text: '', toolCalls: [call], editEvents: [] }] })
  }
  const history = [
    edited('船没有靠岸。'),
    edited('船沉了。'),
    newMessage('user', '为什么？'),
    newMessage('assistant', '因为'),
  ]
  const turn = { prompt: '再短一点', selection: null, history, enabledContextModules: [] }
  const { context } = buildTurnRequest(store, (await readTurnMaterial(store))!, turn)
  const edits = [{ old: '船靠岸了。', text: '船沉了。' }]
  expect(context.recentMessages?.map((message) => message.edits)).toEqual([undefined, edits, undefined, undefined])
})

it('an answer that is asked anew is told no more, and of what waits only that for the open texts', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter()] }))
  const history = ['写开头', '好了', '接着写', '接上了', '接着写', '又接上了'].map((text, at) =>
    newMessage(at % 2 ? 'assistant' : 'user', text),
  )
  const edit = { proposalId: '', editType: 'append', preview: '', oldContent: '', newContent: '' }
  const waitingEdits = ['c1:', 'c1:d1', 'c2:'].map((place) => {
    const [chapterId = '', documentId = ''] = place.split(':')
    return { ...edit, chapterId, documentId }
  })
  const insteadOf = [history[3]!.id, history[5]!.id]
  const turn = { prompt: '接着写', selection: null, history, enabledContextModules: [], waitingEdits, insteadOf }
  const { context } = buildTurnRequest(store, (await readTurnMaterial(store))!, turn)
  expect(context.recentMessages?.map(({ content }) => content)).toEqual(['写开头', '好了'])
  expect(context.waitingEdits).toEqual([waitingEdits[0]])
})

it('a short novel is written by its own craft, whoever is asked', async () => {
  const { store } = await startStore(
    aPayload({ chapters: [aChapter()] }, { projects: [aProject({ novelLength: 'short' })] }),
  )
  const material = await readTurnMaterial(store)
  const turn = { prompt: '续写', selection: null, history: [], enabledContextModules: [] }
  const contexts = [
    buildTurnRequest(store, material!, turn).context,
    await buildInspirationContext(store, store.currentProject!, '反转'),
  ]
  const craft = [
    { id: 'story-short-write', enabled: true },
    { id: 'story-long-write', enabled: false },
  ]
  expect(contexts.map(({ projectSkills }) => projectSkills)).toEqual([craft, craft])
})

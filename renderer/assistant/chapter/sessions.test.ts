import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { type AssistantSessionRecord, SESSION_OUTDATED } from '@shared/assistant/chapter-sessions'
import { aChapter, aParallelDocument, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { newMessage } from './replies'
import { createSessions } from './sessions'

it('what is said in two windows stands in one conversation', async () => {
  const row = { id: 's', title: '', created_at: '', updated_at: '1', project_id: 'p1' }
  let stored: AssistantSessionRecord = { ...row, messages: [newMessage('user', '一')] }
  const { store } = await startStore(libraryOf(1), {
    listSessions: async () => ({ success: true, result: [stored] }),
    loadSession: async () => ({ success: true, result: stored }),
    async saveSession({ messages, replaces }) {
      if (replaces !== stored.updated_at) return { success: false, error: '', code: SESSION_OUTDATED }
      stored = { ...stored, messages, updated_at: '3' }
      return { success: true, result: stored }
    },
  })
  const sessions = createSessions(store)
  const { current } = sessions
  await sessions.syncSessionToActiveDocument()
  await sessions.loadSession('s')

  stored = { ...stored, messages: [...stored.messages, newMessage('assistant', '二')], updated_at: '1b' }
  await sessions.refreshConversation()
  expect(current.value.messages).toMatchObject([{ content: '一' }, { content: '二' }])

  stored = { ...stored, messages: [...stored.messages, newMessage('user', '那边问')], updated_at: '2' }
  current.value.messages = [...current.value.messages, newMessage('user', '这边问')]
  await sessions.saveConversation(current.value)
  expect(stored.messages).toMatchObject([
    { content: '一' },
    { content: '二' },
    { content: '那边问' },
    { content: '这边问' },
  ])
  expect(current.value.messages).toEqual(stored.messages)
})

it('a new conversation about a document is still the open one after a look at the text', async () => {
  const chapterParallelDocuments = [aParallelDocument({ id: 'd1', chapterId: 'c1' })]
  const { store } = await startStore(aPayload({ chapters: [aChapter({ id: 'c1' })], chapterParallelDocuments }), {
    listSessions: async () => ({ success: true, result: [] }),
    loadSession: async (id) => ({
      success: true,
      result: {
        id,
        title: '',
        created_at: '',
        updated_at: '1',
        project_id: 'p1',
        messages: [newMessage('user', '旧')],
      },
    }),
  })
  const sessions = createSessions(store)
  const said = () => sessions.current.value.messages.map(({ content }) => content)
  async function open(documentId?: string) {
    store.selectChapterDocument('c1', documentId)
    await sessions.syncSessionToActiveDocument()
  }
  await open('d1')
  expect(said()).toContain('旧')
  await sessions.newSession()
  await open()
  await open('d1')
  expect(said()).toEqual([])
})

import { startStore } from '@renderer/testing/store-fixture'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, it } from 'vitest'
import { useFakeClock } from './testing'

useFakeClock()

it('writes a reply into its own session, touches nothing else, and closes its open calls', async () => {
  const { store } = await startStore()
  const at = { sessionId: store.activeGlobalAssistantSession?.id }
  const own = () => store.getGlobalAssistantSession(store.selectedProjectId, at.sessionId)!.messages
  for (let count = 0; count < 100; count++) store.pushUserMessage(`${count}`)
  const replyId = store.pushStreamingAssistantMessage()
  const [oldest] = own()
  store.createAssistantSession()
  store.recordAssistantProgress(
    replyId,
    { type: 'tool_use_start', toolUseId: 't', toolName: 'read_chapter', args: {} },
    at,
  )
  store.recordAssistantProgress(replyId, { type: 'chunk', delta: '半句', charCount: 2 }, at)
  store.finalizeAssistantStreamingMessage(replyId, { isCanceled: true }, at)

  const toolCalls = [{ status: 'error', result: '（连接中断）' }]
  expect(own().at(-1)).toMatchObject({ content: '半句', isCanceled: true, toolCalls, turns: [{ toolCalls }] })
  expect([own().length, oldest?.content, own()[0] === oldest, store.messages]).toEqual([100, '1', true, []])
})

it('always keeps a session active, and writes nothing for one that is gone', async () => {
  const { store } = await startStore()
  const sessionId = store.activeGlobalAssistantSession!.id
  store.pushUserMessage('问')
  store.deleteAssistantSession(sessionId)
  store.pushAssistantMessage('迟到的回答', { sessionId })
  expect(store.currentWorkspace.globalAssistantSessions).toMatchObject([
    { id: store.currentWorkspace.activeGlobalAssistantSessionId, messages: [], modelPinned: true },
  ])
})

it('takes the proposal of a run once, also when it was cleared in between', async () => {
  const { store } = await startStore()
  const producedSettingProposal = { worldviewCreates: [{ type: '地理', title: '渡口', content: '一条船' }] }
  const meta = { ...normalizeAiRun({ id: 'run', task: 'global-assistant' }), producedSettingProposal }
  const merge = () => store.mergeProducedGlobalAssistantProposal(meta, store.selectedProjectId)
  store.updateAssistantSessionProposal({ lastProposalPrompt: '早已写回的请求' })
  expect([merge(), store.activeGlobalAssistantSession?.lastProposalPrompt]).toEqual([true, ''])
  store.updateAssistantSessionProposal({ proposal: null })
  expect([merge(), store.activeGlobalAssistantSession?.proposal]).toEqual([false, null])
})

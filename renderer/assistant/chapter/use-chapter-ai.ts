import { type AiStreamProgress, isAiCanceled, streamAi } from '@renderer/ai/client'
import { trackAi } from '@renderer/ai/tracked'
import { announce } from '@renderer/design/announcements'
import { useChapterHumanize } from '@renderer/humanize/use-chapter-humanize'
import { useAppStore } from '@renderer/store'
import { continueFineStoryboard } from '@renderer/storyboard/continue-fine-storyboard'
import type { ChapterAssistantMessage as Message } from '@shared/assistant/chapter-sessions'
import { ALL_CONTEXT_MODULES } from '@shared/assistant/context-modules'
import { withBrokenOffCalls, withReplyProgress } from '@shared/assistant/reply'
import { createTimer } from '@shared/async/timer'
import { unitWordsOf } from '@shared/text/unit-words'
import { errorMessage } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { createProposals } from './proposals'
import { breakOffReply, completeAssistantReply, newMessage } from './replies'
import { buildTurnRequest, persistOrFail, readTurnMaterial, type Turn, type TurnMaterial } from './request'
import { type Diversions, routeMessage } from './routing'
import { type Conversation, createSessions, taskKeyOf } from './sessions'

const SAVE_INTERVAL_MS = 2000

/** The assistant beside the chapter. It outlives its panel, so closing the rail loses nothing. */
export const useChapterAi = defineStore('chapter-assistant', () => {
  const store = useAppStore()
  const humanize = useChapterHumanize()
  const { current, open, runTurn, endTurn, saveConversation, ...conversations } = createSessions(store)
  const { receiveProposal, editsFor, ...proposals } = createProposals(store)
  const diversions: Diversions = { runShortDramaHumanize: humanize.run, continueFineStoryboard }

  /** Before its turn begins. */
  const isStarting = ref(false)
  const isSending = computed(() => isStarting.value || !!current.value.turn)
  const switchError = ref('')
  const enabledContextModules = ref<string[]>([...ALL_CONTEXT_MODULES])

  const unit = () => unitWordsOf(store.currentProject?.projectKind).unit

  function push(message: Message, conversation: Conversation): void {
    conversation.messages = [...conversation.messages, message]
  }
  const say = (text: string, conversation = current.value) =>
    push(newMessage('assistant', text, { isNotice: true }), conversation)

  function saveAfterTurn(conversation: Conversation): void {
    saveConversation(conversation).catch((error) => {
      const text = `会话保存失败：${errorMessage(error, '保存历史会话失败')}`
      if (!conversation.messages.some(({ content }) => content === text))
        push(newMessage('assistant', text, { isError: true }), conversation)
    })
  }

  /** What is asked and answered so far outlasts a window that closes. A save that fails is told of when the turn ends. */
  const saveMeanwhile = (conversation: Conversation) => void saveConversation(conversation).catch(() => undefined)

  async function answer(material: TurnMaterial, turn: Turn, conversation: Conversation): Promise<void> {
    const { redone, waitingEdits } = editsFor(turn.insteadOf)
    const request = buildTurnRequest(store, material, { ...turn, waitingEdits })
    const chapterId = material.around.chapter.id
    const saving = createTimer(() => saveMeanwhile(conversation))
    const insteadOf = turn.insteadOf?.[0]
    const asked = { modelKey: request.settings?.model, chapterId, marked: turn.selection?.text, insteadOf }
    let reply = newMessage('assistant', '', { turns: [], ...asked })
    conversation.reply = reply

    function onProgress(event: AiStreamProgress): void {
      if (event.type === 'agent_status') conversation.agentStatus = event.message
      else if (event.type === 'edit_proposed') receiveProposal(event, material.project.id, reply.id, redone)
      else {
        conversation.reply = reply = withReplyProgress(reply, event)
        saving.startWithin(SAVE_INTERVAL_MS)
      }
    }

    const task = {
      key: taskKeyOf(conversation),
      kind: 'chapter-assistant',
      label: `AI ${unit()}助手`,
      description: '与创作助理对话',
      projectId: material.project.id,
      panel: 'chapters',
      timeoutMs: 0,
    }
    try {
      const { text, result, meta } = await trackAi(task, async ({ signal }) => {
        await persistOrFail(store)
        return streamAi(request, { agent: true, signal, onProgress })
      })
      reply = { ...completeAssistantReply(reply, text, meta.usedKnowledge), isTruncated: result?.truncated }
    } catch (error) {
      reply = breakOffReply(reply, isAiCanceled(error) ? undefined : errorMessage(error, '未知错误'))
    }
    saving.cancel()
    push(withBrokenOffCalls(reply), conversation)
    announce(reply.isError ? '创作助理没能答完' : '创作助理已回复')
    conversation.reply = undefined
    conversation.agentStatus = ''
  }

  /** Answers the turn to begin, if there is one. */
  async function prepareTurn(prompt: string, templateId?: string, insteadOf?: string) {
    if (!store.selectedChapter) return void say(`请先在左侧选择或新建一个${unit()}，再使用 AI 助手。`)
    const askedIn = conversations.scopeKey.value
    const { selection } = humanize
    const material = await readTurnMaterial(store)
    await conversations.syncSessionToActiveDocument()
    if (askedIn !== conversations.scopeKey.value) throw new Error('已切换到其他文档，消息未发送')
    if (!material) return void say(`当前${unit()}已经不存在，请重新选择。`)

    const conversation = current.value
    const route = routeMessage({ prompt, templateId, hasSelection: !!selection }, material.project, diversions)
    const history = conversation.messages
    push(newMessage('user', prompt, { templateId }), conversation)
    if (route.kind === 'refusal') return void say(route.text)
    return async () => {
      const turn = runTurn(conversation, () => {
        if (route.kind === 'diversion') return route.run().then((text) => say(text, conversation))
        const first = history.find(({ id }) => id === insteadOf)?.insteadOf ?? insteadOf
        const replies = history.filter((one) => (one.insteadOf ?? one.id) === first).map(({ id }) => id)
        const modules = { insteadOf: replies, enabledContextModules: enabledContextModules.value }
        return answer(material, { prompt, template: route.template, selection, history, ...modules }, conversation)
      })
      saveMeanwhile(conversation)
      await turn
      saveAfterTurn(conversation)
    }
  }

  /** Rejects only when nothing was sent; what goes wrong later stands in the conversation. */
  async function send(text: string, templateId?: string, insteadOf?: string): Promise<void> {
    if (!text.trim() || isSending.value) return
    isStarting.value = true
    let turn: Promise<void> | undefined
    try {
      turn = (await prepareTurn(text.trim(), templateId, insteadOf))?.()
    } finally {
      isStarting.value = false
    }
    await turn
  }

  async function followDocument(): Promise<void> {
    switchError.value = await conversations.syncSessionToActiveDocument().then(() => '', errorMessage)
  }

  watch(conversations.scopeKey, followDocument, { immediate: true })

  return {
    ...conversations,
    ...proposals,
    messages: computed(() => current.value.messages),
    currentSessionId: computed(() => current.value.id),
    streamingReply: computed(() => current.value.reply),
    agentStatus: computed(() => current.value.agentStatus),
    isSending,
    /** A reply that is still being written may add to its proposal, which then would no longer fit the text. */
    isProposing: computed(() =>
      proposals.pendingEditProposals.value.some(({ replyId }) => [...open].some(({ reply }) => reply?.id === replyId)),
    ),
    switchError,
    enabledContextModules,
    send,
    stop: () => endTurn(current.value),
    followDocument,
  }
})

import { type AiStreamProgress, isAiCanceled, streamAi } from '@renderer/ai/client'
import { CHAPTER_CHAT_TASK_KEY } from '@renderer/ai/context/assistant-vocabulary'
import { trackAi } from '@renderer/ai/tracked'
import { announce } from '@renderer/design/announcements'
import { useChapterHumanize } from '@renderer/humanize/use-chapter-humanize'
import { useAppStore } from '@renderer/store'
import { continueFineStoryboard } from '@renderer/storyboard/continue-fine-storyboard'
import type { ChapterAssistantMessage as Message } from '@shared/assistant/chapter-sessions'
import { ALL_CONTEXT_MODULES } from '@shared/assistant/context-modules'
import { withBrokenOffCalls, withReplyProgress } from '@shared/assistant/reply'
import { createTimer } from '@shared/async/timer'
import { unitWordsOf } from '@shared/projects/unit-words'
import { errorMessage } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, watch } from 'vue'
import { createProposals } from './proposals'
import { breakOffReply, completeAssistantReply, newMessage } from './replies'
import { buildTurnRequest, persistOrFail, readTurnMaterial, type Turn, type TurnMaterial } from './request'
import { type Diversions, routeMessage } from './routing'
import { createSessions } from './sessions'

const SAVE_INTERVAL_MS = 2000

/** The assistant beside the chapter. It outlives its panel, so closing the rail loses nothing. */
export const useChapterAi = defineStore('chapter-assistant', () => {
  const store = useAppStore()
  const humanize = useChapterHumanize()
  const conversation = createSessions(store, {
    end: stop,
    reply: () => streamingReply.value && withBrokenOffCalls(breakOffReply(streamingReply.value)),
  })
  const { receiveProposal, ...proposals } = createProposals(store)
  const { messages } = conversation
  const diversions: Diversions = { runShortDramaHumanize: humanize.run, continueFineStoryboard }

  /** Apart from the finished messages, so that a piece of it redraws nothing else. */
  const streamingReply = shallowRef<Message>()
  const isSending = ref(false)
  const agentStatus = ref('')
  const switchError = ref('')
  const enabledContextModules = ref<string[]>([...ALL_CONTEXT_MODULES])
  let running: Promise<void> | undefined

  const unit = () => unitWordsOf(store.currentProject?.projectKind).unit
  const push = (message: Message) => void (messages.value = [...messages.value, message])
  const say = (text: string) => push(newMessage('assistant', text))

  async function stop(): Promise<void> {
    if (running) store.cancelAiTask(CHAPTER_CHAT_TASK_KEY)
    await running
  }

  function saveAfterSend(): void {
    conversation.saveCurrentSession().catch((error) => {
      const text = `会话保存失败：${errorMessage(error, '保存历史会话失败')}`
      if (!messages.value.some(({ content }) => content === text))
        push(newMessage('assistant', text, { isError: true }))
    })
  }

  /** What is asked and answered so far outlasts a window that closes. A save that fails is told of when the turn ends. */
  const saveMeanwhile = () => void conversation.saveCurrentSession().catch(() => undefined)
  const saving = createTimer(saveMeanwhile)

  async function answer(material: TurnMaterial, turn: Turn): Promise<void> {
    const request = buildTurnRequest(store, material, turn)
    const chapterId = material.around.chapter.id
    let reply = newMessage('assistant', '', { turns: [], modelKey: request.settings?.model, chapterId })
    streamingReply.value = reply

    function onProgress(event: AiStreamProgress): void {
      if (event.type === 'agent_status') agentStatus.value = event.message
      else if (event.type === 'edit_proposed') receiveProposal(event, material.project.id, reply.id)
      else {
        streamingReply.value = reply = withReplyProgress(reply, event)
        saving.startWithin(SAVE_INTERVAL_MS)
      }
    }

    const label = `AI ${unit()}助手`
    const task = { key: CHAPTER_CHAT_TASK_KEY, kind: 'chapter-assistant', label, description: '与创作助理对话' }
    try {
      const { text, result, meta } = await trackAi({ ...task, panel: 'chapters', timeoutMs: 0 }, async ({ signal }) => {
        await persistOrFail(store)
        return streamAi(request, { agent: true, signal, onProgress })
      })
      reply = { ...completeAssistantReply(reply, text, meta.usedKnowledge), isTruncated: result?.truncated }
    } catch (error) {
      reply = breakOffReply(reply, isAiCanceled(error) ? undefined : errorMessage(error, '未知错误'))
    }
    saving.cancel()
    push(withBrokenOffCalls(reply))
    announce(reply.isError ? '助手没能答完' : '助手已回复')
    streamingReply.value = undefined
    agentStatus.value = ''
  }

  async function sendNow(prompt: string, templateId?: string): Promise<void> {
    if (!store.selectedChapter) return say(`请先在左侧选择或新建一个${unit()}，再使用 AI 助手。`)
    const askedIn = conversation.scopeKey.value
    const { selection } = humanize
    const material = await readTurnMaterial(store)
    await conversation.syncSessionToActiveDocument()
    if (askedIn !== conversation.scopeKey.value) throw new Error('已切换到其他文档，消息未发送')
    if (!material) return say(`当前${unit()}已经不存在，请重新选择。`)

    const route = routeMessage({ prompt, templateId, hasSelection: !!selection }, material.project, diversions)
    const history = messages.value
    push(newMessage('user', prompt, { templateId }))
    if (route.kind === 'refusal') return say(route.text)
    running =
      route.kind === 'diversion'
        ? route.run().then(say)
        : answer(material, {
            prompt,
            template: route.template,
            selection,
            history,
            enabledContextModules: enabledContextModules.value,
          })
    saveMeanwhile()
    await running.finally(() => (running = undefined))
    saveAfterSend()
  }

  /** Rejects only when nothing was sent; what goes wrong later stands in the conversation. */
  async function send(text: string, templateId?: string): Promise<void> {
    if (!text.trim() || isSending.value) return
    isSending.value = true
    await sendNow(text.trim(), templateId).finally(() => (isSending.value = false))
  }

  async function followDocument(): Promise<void> {
    switchError.value = await conversation.syncSessionToActiveDocument().then(() => '', errorMessage)
  }

  watch(conversation.scopeKey, followDocument, { immediate: true })

  return {
    ...conversation,
    ...proposals,
    streamingReply,
    isSending,
    isResponding: computed(() => !!streamingReply.value),
    agentStatus,
    switchError,
    enabledContextModules,
    send,
    stop,
    followDocument,
  }
})

// The conversation on screen and where it is stored: one for a project's main texts, one for each document beside them.
import {
  CHAPTER_CHAT_TASK_KEY,
  isListedInScope,
  resolveChapterAssistantSessionScope,
  type SessionScope,
  toChapterAssistantSessionScopeMetadata,
} from '@renderer/ai/context/assistant-vocabulary'
import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import {
  type AssistantSessionRow,
  type ChapterAssistantMessage as Message,
  SESSION_NOT_FOUND,
  SESSION_OUTDATED,
} from '@shared/assistant/chapter-sessions'
import { withBrokenOffCalls } from '@shared/assistant/reply'
import { resolveGlobalAssistantSessionTitle } from '@shared/assistant/sessions'
import { createGate } from '@shared/async/gate'
import { applyChange } from '@shared/changes/apply-change'
import { uniqueId } from '@shared/values'
import { computed, shallowReactive, shallowRef } from 'vue'
import { breakOffReply, newMessage, readStoredMessages } from './replies'
import { persistOrFail } from './request'

const LOAD_FAILED = '加载历史会话失败'

/** A turn belongs to its conversation, not to the view: it goes on, and is stored there, whatever is shown. */
export interface Conversation {
  /** None before the first, and once it is deleted. */
  scope?: SessionScope
  id: string
  messages: readonly Message[]
  /** The reply being written, apart from the finished messages, so that a piece of it redraws nothing else. */
  reply?: Message
  agentStatus: string
  turn?: Promise<void>
  /** The messages as they are stored, and since when. */
  stored: readonly Message[]
  storedAt: string
}

export const taskKeyOf = ({ id }: Conversation) => `${CHAPTER_CHAT_TASK_KEY}:${id}`

function aConversation(scope?: SessionScope, id = '', messages: readonly Message[] = [], storedAt = ''): Conversation {
  return shallowReactive({ scope, id, messages, agentStatus: '', stored: messages, storedAt })
}

export function createSessions(store: AppStore) {
  const current = shallowRef(aConversation())
  /** Those that are not only in storage: with a turn under way, or with words that could not be saved yet. */
  const open = shallowReactive(new Set<Conversation>())
  const sessions = shallowRef<AssistantSessionRow[]>([])
  /** A stored conversation that could not be read. Nothing is saved under its id; what is said meanwhile gets its own. */
  const unread = shallowRef<{ id: string; error: string }>()
  /** Empty for a new one in which nothing has been said. */
  const leftSessionIds = new Map<string, string>()
  const inOrder = createGate(1)
  let scope: SessionScope | undefined

  const wantedScope = computed(() =>
    resolveChapterAssistantSessionScope(
      store.selectedProjectId,
      store.selectedChapterId,
      store.selectedChapterParallelDocument,
    ),
  )

  function show(id: string, shown: readonly Message[], updatedAt = ''): void {
    current.value = aConversation(scope, id, shown, updatedAt)
    unread.value = undefined
  }

  const findOpen = (id: string) => [...open].find((one) => one.id === id)

  /** False when the conversation has to be read. */
  function showOpen(id: string): boolean {
    const held = findOpen(id)
    if (!held) return false
    current.value = held
    unread.value = undefined
    return true
  }

  /** `work` may go on for long after another conversation is shown. */
  function runTurn(conversation: Conversation, work: () => Promise<void>): Promise<void> {
    conversation.id ||= uniqueId('chapter-session')
    open.add(conversation)
    return (conversation.turn = work().finally(() => (conversation.turn = undefined)))
  }

  async function endTurn(conversation: Conversation): Promise<void> {
    if (conversation.turn) store.cancelAiTask(taskKeyOf(conversation))
    await conversation.turn
  }

  function withGeneratedContext(loaded: Message[], place = scope): Message[] {
    const document = store.chapterParallelDocuments.find(({ id }) => id === place?.documentId)
    if (!place || !document) return loaded
    const opening = newMessage('assistant', `已载入拆分稿生成记录 · ${document.skillName.trim() || place.title}`, {
      createdAt: Date.parse(document.generatedAt) || Date.now(),
      chapterId: place.chapterId,
      modelKey: document.modelKey.trim(),
      isGeneratedContext: true,
    })
    return [opening, ...loaded.filter(({ isGeneratedContext }) => !isGeneratedContext)]
  }

  async function refreshSessions(): Promise<void> {
    const listed = scope
    if (!listed?.projectId) return
    const answer = await platformApi.listSessions(listed.projectId).catch(() => undefined)
    if (answer?.success) sessions.value = answer.result.filter((row) => isListedInScope(row.scope, listed))
  }

  async function save(conversation = current.value): Promise<void> {
    const { messages, reply, scope: place } = conversation
    // As it is to stand when nothing follows.
    const saved = reply ? [...messages, withBrokenOffCalls(breakOffReply(reply))] : messages
    if (!place || !store.projects.some(({ id }) => id === place.projectId)) return void open.delete(conversation)
    if (saved !== conversation.stored) {
      await persistOrFail(store)
      const answer = await platformApi.saveSession({
        id: (conversation.id ||= uniqueId('chapter-session')),
        projectId: place.projectId,
        title: place.kind === 'parallel' ? `拆分稿 · ${place.title}` : resolveGlobalAssistantSessionTitle(saved),
        messages: saved,
        scope: toChapterAssistantSessionScopeMetadata(place),
        replaces: conversation.storedAt,
      })
      if (!answer.success && answer.code === SESSION_OUTDATED) {
        await takeInNewer(conversation)
        return save(conversation)
      }
      if (!answer.success) throw new Error(answer.error || '保存历史会话失败')
      conversation.stored = saved
      conversation.storedAt = answer.result.updated_at
      await refreshSessions()
    }
    if (!conversation.turn && conversation.messages === conversation.stored) open.delete(conversation)
  }

  /** The conversation has gone on in another window. What was said here follows. */
  async function takeInNewer(conversation: Conversation): Promise<void> {
    const answer = await platformApi.loadSession(conversation.id)
    if (!answer.success) throw new Error(answer.error || LOAD_FAILED)
    const spoken = (list: readonly Message[]) => ({ messages: list.filter((one) => !one.isGeneratedContext) })
    const change = { base: spoken(conversation.stored), own: spoken(conversation.messages) }
    const stored = readStoredMessages(answer.result.messages)
    const { value } = applyChange(spoken(stored), change, { late: 'stands' })
    conversation.messages = withGeneratedContext(value.messages, conversation.scope)
    conversation.stored = stored
    conversation.storedAt = answer.result.updated_at
  }

  async function enter(next: SessionScope): Promise<void> {
    const id = leftSessionIds.get(next.key) ?? next.sessionId
    const answer = id && !findOpen(id) ? await platformApi.loadSession(id) : undefined
    scope = next
    sessions.value = []
    if (!id) show('', [])
    else if (!answer) showOpen(id)
    else if (answer.success) {
      const { scope: itsScope, messages: loaded, updated_at } = answer.result
      const belongsHere = !itsScope || isListedInScope(itsScope, next)
      if (belongsHere) show(id, withGeneratedContext(readStoredMessages(loaded)), updated_at)
      else show('', withGeneratedContext([]))
    } else if (answer.code === SESSION_NOT_FOUND) show(id, withGeneratedContext([]))
    else {
      show('', withGeneratedContext([]))
      unread.value = { id, error: answer.error || LOAD_FAILED }
    }
    await refreshSessions()
  }

  /** When the conversation that is left cannot be saved, it stays. */
  async function syncSessionToActiveDocument(): Promise<void> {
    while (wantedScope.value.key !== scope?.key) {
      await save()
      if (scope && !unread.value) leftSessionIds.set(scope.key, current.value.id)
      if (wantedScope.value.key !== scope?.key) await enter(wantedScope.value)
    }
  }

  async function loadSession(id: string): Promise<void> {
    await save()
    if (showOpen(id)) return
    const answer = await platformApi.loadSession(id)
    if (!answer.success) throw new Error(answer.error || LOAD_FAILED)
    show(id, withGeneratedContext(readStoredMessages(answer.result.messages)), answer.result.updated_at)
  }

  /** Shows what was said in another window meanwhile. What is said here is saved beside it in any case. */
  async function refresh(): Promise<void> {
    await refreshSessions()
    const shown = current.value
    const row = sessions.value.find(({ id }) => id === shown.id)
    const isBehind = () => !shown.turn && shown.messages === shown.stored
    if (!row || row.updated_at <= shown.storedAt || !isBehind()) return
    const answer = await platformApi.loadSession(row.id)
    if (answer.success && isBehind())
      show(row.id, withGeneratedContext(readStoredMessages(answer.result.messages)), answer.result.updated_at)
  }

  async function newSession(): Promise<void> {
    await save()
    show('', [])
  }

  async function deleteSession(id: string): Promise<void> {
    const held = current.value.id === id ? current.value : findOpen(id)
    if (held) await endTurn(held)
    const answer = await platformApi.deleteSession(id)
    if (!answer.success) throw new Error(answer.error || '删除历史会话失败')
    if (held) held.scope = undefined
    if (held === current.value) show(id === scope?.sessionId ? id : '', [])
    if (id === unread.value?.id) unread.value = undefined
    await refreshSessions()
  }

  return {
    current,
    open,
    sessions,
    unread,
    scopeKey: computed(() => wantedScope.value.key),
    runTurn,
    endTurn,
    syncSessionToActiveDocument: () => inOrder.run(syncSessionToActiveDocument),
    saveConversation: (conversation: Conversation) => inOrder.run(() => save(conversation)),
    loadSession: (id: string) => inOrder.run(() => loadSession(id)),
    refreshConversation: () => inOrder.run(refresh).catch(() => undefined),
    newSession: () => inOrder.run(newSession),
    deleteSession: (id: string) => inOrder.run(() => deleteSession(id)),
  }
}

// The conversation on screen and where it is stored: one for a project's main texts, one for each document beside them.
import {
  isListedInScope,
  matchesChapterAssistantSessionScope,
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
import { resolveGlobalAssistantSessionTitle } from '@shared/assistant/sessions'
import { createGate } from '@shared/async/gate'
import { applyChange } from '@shared/changes/apply-change'
import { uniqueId } from '@shared/values'
import { computed, ref, shallowRef } from 'vue'
import { newMessage, readStoredMessages } from './replies'
import { persistOrFail } from './request'

const LOAD_FAILED = '加载历史会话失败'

interface CurrentTurn {
  /** Resolves when no reply is being written any more. */
  end(): Promise<void>
  /** The reply that is being written, as it is to stand when nothing follows. */
  reply?(): Message | undefined
}

export function createSessions(store: AppStore, turn: CurrentTurn) {
  const messages = shallowRef<readonly Message[]>([])
  const sessions = shallowRef<AssistantSessionRow[]>([])
  const currentSessionId = ref('')
  /** A stored conversation that could not be read. Nothing is saved under its id; what is said meanwhile gets its own. */
  const unread = shallowRef<{ id: string; error: string }>()
  const mainSessionIds = new Map<string, string>()
  const inOrder = createGate(1)
  let scope: SessionScope | undefined
  let stored = messages.value
  /** When the conversation was stored as `stored` has it. */
  let storedAt = ''

  const wantedScope = computed(() =>
    resolveChapterAssistantSessionScope(
      store.selectedProjectId,
      store.selectedChapterId,
      store.selectedChapterParallelDocument,
    ),
  )

  function show(id: string, shown: readonly Message[], updatedAt = ''): void {
    currentSessionId.value = id
    messages.value = stored = shown
    storedAt = updatedAt
    unread.value = undefined
  }

  function withGeneratedContext(loaded: Message[]): Message[] {
    const document = store.chapterParallelDocuments.find(({ id }) => id === scope?.documentId)
    if (!scope || !document) return loaded
    const opening = newMessage('assistant', `已载入拆分稿生成记录 · ${document.skillName.trim() || scope.title}`, {
      createdAt: Date.parse(document.generatedAt) || Date.now(),
      chapterId: scope.chapterId,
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

  async function save(): Promise<void> {
    const reply = turn.reply?.()
    const saved = reply ? [...messages.value, reply] : messages.value
    if (!scope || saved === stored || !store.projects.some(({ id }) => id === scope?.projectId)) return
    await persistOrFail(store)
    const answer = await platformApi.saveSession({
      id: (currentSessionId.value ||= uniqueId('chapter-session')),
      projectId: scope.projectId,
      title: scope.kind === 'parallel' ? `拆分稿 · ${scope.title}` : resolveGlobalAssistantSessionTitle(saved),
      messages: saved,
      scope: toChapterAssistantSessionScopeMetadata(scope),
      replaces: storedAt,
    })
    if (!answer.success && answer.code === SESSION_OUTDATED) {
      await takeInNewer()
      return save()
    }
    if (!answer.success) throw new Error(answer.error || '保存历史会话失败')
    stored = saved
    storedAt = answer.result.updated_at
    await refreshSessions()
  }

  /** The conversation has gone on in another window. What was said here follows. */
  async function takeInNewer(): Promise<void> {
    const answer = await platformApi.loadSession(currentSessionId.value)
    if (!answer.success) throw new Error(answer.error || LOAD_FAILED)
    const spoken = (list: readonly Message[]) => ({ messages: list.filter((one) => !one.isGeneratedContext) })
    const change = { base: spoken(stored), own: spoken(messages.value) }
    stored = readStoredMessages(answer.result.messages)
    storedAt = answer.result.updated_at
    messages.value = withGeneratedContext(applyChange(spoken(stored), change, { late: 'stands' }).value.messages)
  }

  async function enter(next: SessionScope): Promise<void> {
    const id = next.sessionId ?? mainSessionIds.get(next.key)
    const answer = id ? await platformApi.loadSession(id) : undefined
    scope = next
    sessions.value = []
    if (!id || !answer) show('', [])
    else if (answer.success) {
      const { scope: itsScope, messages: loaded, updated_at } = answer.result
      const belongsHere = !itsScope || matchesChapterAssistantSessionScope(itsScope, next)
      if (belongsHere) show(id, withGeneratedContext(readStoredMessages(loaded)), updated_at)
      else show('', withGeneratedContext([]))
    } else if (answer.code === SESSION_NOT_FOUND) show(id, withGeneratedContext([]))
    else {
      show('', withGeneratedContext([]))
      unread.value = { id, error: answer.error || LOAD_FAILED }
    }
    await refreshSessions()
  }

  async function leave(): Promise<void> {
    await turn.end()
    await save()
  }

  /** When the conversation that is left cannot be saved, it stays. */
  async function syncSessionToActiveDocument(): Promise<void> {
    while (wantedScope.value.key !== scope?.key) {
      await leave()
      if (scope?.kind === 'chapter') mainSessionIds.set(scope.key, currentSessionId.value)
      if (wantedScope.value.key !== scope?.key) await enter(wantedScope.value)
    }
  }

  async function loadSession(id: string): Promise<void> {
    await leave()
    const answer = await platformApi.loadSession(id)
    if (!answer.success) throw new Error(answer.error || LOAD_FAILED)
    show(id, withGeneratedContext(readStoredMessages(answer.result.messages)), answer.result.updated_at)
  }

  /** Shows what was said in another window meanwhile. What is said here is saved beside it in any case. */
  async function refresh(): Promise<void> {
    await refreshSessions()
    const row = sessions.value.find(({ id }) => id === currentSessionId.value)
    const isBehind = () => !!row && row.id === currentSessionId.value && messages.value === stored
    if (!row || row.updated_at <= storedAt || !isBehind()) return
    const answer = await platformApi.loadSession(row.id)
    if (answer.success && isBehind())
      show(row.id, withGeneratedContext(readStoredMessages(answer.result.messages)), answer.result.updated_at)
  }

  async function newSession(): Promise<void> {
    await leave()
    show('', [])
  }

  async function deleteSession(id: string): Promise<void> {
    const isCurrent = id === currentSessionId.value
    if (isCurrent) await turn.end()
    const answer = await platformApi.deleteSession(id)
    if (!answer.success) throw new Error(answer.error || '删除历史会话失败')
    if (isCurrent) show(id === scope?.sessionId ? id : '', [])
    if (id === unread.value?.id) unread.value = undefined
    await refreshSessions()
  }

  return {
    messages,
    sessions,
    currentSessionId,
    unread,
    scopeKey: computed(() => wantedScope.value.key),
    syncSessionToActiveDocument: () => inOrder.run(syncSessionToActiveDocument),
    saveCurrentSession: () => inOrder.run(save),
    loadSession: (id: string) => inOrder.run(() => loadSession(id)),
    refreshConversation: () => inOrder.run(refresh).catch(() => undefined),
    newSession: () => inOrder.run(newSession),
    deleteSession: (id: string) => inOrder.run(() => deleteSession(id)),
  }
}

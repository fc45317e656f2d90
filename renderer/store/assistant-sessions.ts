import type { AiStreamEventBody } from '@shared/ai/types'
import { takeInProposal } from '@shared/assistant/proposals'
import { withBrokenOffCalls, withReplyProgress } from '@shared/assistant/reply'
import { createGlobalAssistantSession, resolveGlobalAssistantSessionTitle } from '@shared/assistant/sessions'
import type { AssistantMessage, GlobalAssistantSession, GlobalAssistantState } from '@shared/assistant/types'
import type { AiRunRecord } from '@shared/knowledge/types'
import { dropUndefined, nowIso, trimmedText, uniqueId } from '@shared/values'
import { computed } from 'vue'
import type { StoreCore } from './core'
import { removeById, updateById } from './core/lists'

const MAX_MESSAGES = 100
const STREAMING_SAVE_INTERVAL_MS = 2000

/** By default the open project, and its active session. */
interface SessionAddress {
  projectId?: string
  sessionId?: string
}

type Session = GlobalAssistantSession
type ProposalFields = Partial<Pick<Session, 'proposal' | 'lastProposalPrompt' | 'lastAssistantReply' | 'replacedTexts'>>

function withMessages(session: Session, messages: AssistantMessage[]): Session {
  return { ...session, messages, title: resolveGlobalAssistantSessionTitle(messages) }
}

/** This assistant's text stands in `content` alone, and its calls and edits also in lists of their own. */
function withProgress(reply: AssistantMessage, event: AiStreamEventBody): AssistantMessage {
  if (event.type === 'chunk') return { ...reply, content: reply.content + event.delta }
  const next = withReplyProgress(reply, event)
  if (!next.turns) return next
  const toolCalls = next.turns.flatMap((turn) => turn.toolCalls)
  return { ...next, toolCalls, editEvents: next.turns.flatMap((turn) => turn.editEvents) }
}

export type AssistantSessions = ReturnType<typeof createAssistantSessions>

/** The conversations of the global assistant. They are part of their project's workspace, and saved with it. */
export function createAssistantSessions({ state, workspaces, persistence }: StoreCore) {
  const { selectedProjectId } = state
  const mergedRunIds = new Set<string>()
  let lastSaveAskedAt = 0

  function newSession(messages?: AssistantMessage[]): Session {
    const model = trimmedText(state.appSettings.value.model)
    return { ...createGlobalAssistantSession(messages), ...(model && { model }), modelPinned: true }
  }

  /** Keeps one session active, and the workspace's messages equal to its own. */
  function stateOf([first = newSession(), ...others]: Session[], activeId: string): GlobalAssistantState {
    const active = others.find(({ id }) => id === activeId) ?? first
    return {
      globalAssistantSessions: [first, ...others],
      activeGlobalAssistantSessionId: active.id,
      messages: active.messages,
    }
  }

  function getGlobalAssistantSession(projectId: string, sessionId?: string): Session | undefined {
    const { globalAssistantSessions: sessions, activeGlobalAssistantSessionId } =
      workspaces.getProjectWorkspace(projectId)
    const named = sessions.find(({ id }) => id === (sessionId || activeGlobalAssistantSessionId))
    return sessionId ? named : (named ?? sessions[0])
  }

  /** False when the project or the session is gone. */
  function change(
    { projectId = selectedProjectId.value, sessionId }: SessionAddress,
    update: (session: Session) => Session,
  ): boolean {
    let isFound = false
    workspaces.updateProjectWorkspace(projectId, (held) => {
      const stored = held.globalAssistantSessions
      const before = stateOf(
        stored.length > 0 ? stored : [newSession(held.messages)],
        held.activeGlobalAssistantSessionId,
      )
      const { globalAssistantSessions: sessions, activeGlobalAssistantSessionId: activeId } = before
      const targetId = sessionId || activeId
      isFound = sessions.some(({ id }) => id === targetId)
      if (!isFound) return held
      const changed = updateById(sessions, targetId, (session) => ({ ...update(session), updatedAt: nowIso() }))
      return { ...held, ...stateOf(changed, activeId) }
    })
    return isFound
  }

  function saveSoon(): void {
    lastSaveAskedAt = Date.now()
    persistence.schedulePersist('fast')
  }

  function push(role: AssistantMessage['role'], content: string, at: SessionAddress): string {
    const message = { id: uniqueId('msg'), role, content }
    if (change(at, (session) => withMessages(session, [...session.messages, message].slice(-MAX_MESSAGES)))) saveSoon()
    return message.id
  }

  function rewrite(messageId: string, update: (message: AssistantMessage) => AssistantMessage, at: SessionAddress) {
    return change(at, (session) => withMessages(session, updateById(session.messages, messageId, update)))
  }

  /** A piece of text, a tool call, its result or an edit. Not published, and saved only now and then. */
  function recordAssistantProgress(messageId: string, event: AiStreamEventBody, at: SessionAddress = {}): void {
    if (!['chunk', 'tool_use_start', 'tool_result', 'edit_applied'].includes(event.type)) return
    if (!rewrite(messageId, (reply) => withProgress(reply, event), at)) return
    if (Date.now() - lastSaveAskedAt < STREAMING_SAVE_INTERVAL_MS) return
    lastSaveAskedAt = Date.now()
    persistence.schedulePersist('autosave', { syncWorkspace: false })
  }

  /** `content` makes the final text of what was streamed. */
  function finalizeAssistantStreamingMessage(
    messageId: string,
    { content = (streamed: string) => streamed, isError = false, isCanceled = false, isTruncated = false } = {},
    at: SessionAddress = {},
  ): void {
    const close = (reply: AssistantMessage) => ({
      ...withBrokenOffCalls(reply),
      content: content(reply.content),
      isError,
      isCanceled,
      ...(isTruncated && { isTruncated }),
    })
    if (rewrite(messageId, close, at)) saveSoon()
  }

  /** A `proposal` of null clears it. False when the session is gone. */
  function updateAssistantSessionProposal(fields: ProposalFields, at: SessionAddress = {}): boolean {
    if (!change(at, (session) => ({ ...session, ...dropUndefined(fields) }))) return false
    saveSoon()
    if (fields.proposal !== undefined) void persistence.persistWorkspace()
    return true
  }

  function updateAssistantSessionModel(modelId: string, at: SessionAddress = {}, pin = true): void {
    const model = modelId.trim()
    if (model && change(at, (session) => ({ ...session, model, modelPinned: pin || session.modelPinned }))) saveSoon()
  }

  /** The run's event and the end of its stream both bring the proposal; the first counts. */
  function mergeProducedGlobalAssistantProposal(meta: AiRunRecord, projectId: string): boolean {
    if (meta.task !== 'global-assistant' || !meta.producedSettingProposal || mergedRunIds.has(meta.id)) return false
    const sessionId = trimmedText(meta.assistantSessionId)
    const current = getGlobalAssistantSession(projectId, sessionId)?.proposal
    const proposal = takeInProposal(current, meta.producedSettingProposal)
    // Or asking again would answer the request behind an earlier proposal, which is long settled.
    const origin = current ? {} : { lastProposalPrompt: '', lastAssistantReply: '' }
    if (!proposal || !updateAssistantSessionProposal({ proposal, ...origin }, { projectId, sessionId })) return false
    mergedRunIds.add(meta.id)
    return true
  }

  function changeList(update: (sessions: Session[], activeId: string) => GlobalAssistantState): void {
    workspaces.updateProjectWorkspace(selectedProjectId.value, (held) => ({
      ...held,
      ...update(held.globalAssistantSessions, held.activeGlobalAssistantSessionId),
    }))
    saveSoon()
  }

  return {
    activeGlobalAssistantSession: computed(() => getGlobalAssistantSession(selectedProjectId.value)),
    getGlobalAssistantSession,
    pushUserMessage: (content: string, at: SessionAddress = {}) => push('user', content, at),
    pushAssistantMessage: (content: string, at: SessionAddress = {}) => push('assistant', content, at),
    /** Answers the id of an empty reply. */
    pushStreamingAssistantMessage: (at: SessionAddress = {}) => push('assistant', '', at),
    recordAssistantProgress,
    finalizeAssistantStreamingMessage,
    updateAssistantSessionProposal,
    updateAssistantSessionModel,
    mergeProducedGlobalAssistantProposal,
    clearAssistantMessages(): void {
      if (change({}, (session) => withMessages(session, []))) saveSoon()
    },
    createAssistantSession(): void {
      const session = newSession()
      changeList((sessions) => stateOf([session, ...sessions], session.id))
    },
    switchAssistantSession(sessionId: string): void {
      changeList((sessions, activeId) =>
        stateOf(sessions, sessions.some(({ id }) => id === sessionId) ? sessionId : activeId),
      )
    },
    deleteAssistantSession(sessionId: string): void {
      persistence.queueExplicitCloudDelete(selectedProjectId.value, 'assistant_session', sessionId)
      changeList((sessions, activeId) => stateOf(removeById(sessions, sessionId), activeId))
    },
  }
}

import { collapseWhitespace } from '@shared/text/plain-text'
import {
  asText,
  choice,
  cutText,
  idText,
  recordList,
  storedId,
  storedTimes,
  trimmedText,
  type UnknownRecord,
  withDistinctIds,
} from '@shared/values'
import { normalizeGlobalAssistantProposal } from './proposals'
import type { AssistantMessage, GlobalAssistantSession, GlobalAssistantState, ReplacedText } from './types'

const SESSION_ID_PREFIX = 'global-assistant-session'
const UNTITLED = '新对话'
const MAX_TITLE_LENGTH = 24

function copyMessages(value: unknown): AssistantMessage[] {
  return recordList(value).map((message) => ({
    ...message,
    id: storedId(message.id, 'msg'),
    role: choice(message.role, ['user', 'assistant'], 'assistant'),
    content: asText(message.content),
  }))
}

/** The beginning of what the user asked first. */
export function resolveGlobalAssistantSessionTitle(messages: readonly AssistantMessage[] = []): string {
  const request = messages.find((message) => message.role === 'user' && message.content.trim())
  if (!request) return UNTITLED
  const title = cutText(collapseWhitespace(trimmedText(request.content, 400)), MAX_TITLE_LENGTH, '…')
  // The cut may have halved an emoji.
  return title.replace(/[\ud800-\udbff]…$/, '…')
}

function readReplaced({ category, recordId, title, field, text }: UnknownRecord): ReplacedText {
  return {
    category: asText(category),
    recordId: idText(recordId),
    title: asText(title),
    field: asText(field),
    text: asText(text),
  }
}

function normalizeSession(stored: UnknownRecord): GlobalAssistantSession {
  const { model: storedModel, replacedTexts, ...rest } = stored
  const model = trimmedText(storedModel)
  const messages = copyMessages(stored.messages)
  return {
    ...rest,
    id: storedId(stored.id, SESSION_ID_PREFIX),
    title: trimmedText(stored.title) || resolveGlobalAssistantSessionTitle(messages),
    // Older data stored the model alone.
    modelPinned: stored.modelPinned === true || model !== '',
    messages,
    proposal: normalizeGlobalAssistantProposal(stored.proposal),
    lastProposalPrompt: asText(stored.lastProposalPrompt),
    lastAssistantReply: asText(stored.lastAssistantReply),
    ...storedTimes(stored),
    ...(model && { model }),
    ...(replacedTexts !== undefined && { replacedTexts: recordList(replacedTexts).map(readReplaced) }),
  }
}

export function createGlobalAssistantSession(messages?: unknown): GlobalAssistantSession {
  return normalizeSession({ messages })
}

/** A project always has a session: without stored ones, the single chat of older data becomes the first. */
export function cloneGlobalAssistantSessions(
  storedSessions: unknown,
  legacyMessages?: unknown,
  activeSessionId?: unknown,
): GlobalAssistantState {
  const [first = createGlobalAssistantSession(legacyMessages), ...others] = withDistinctIds(
    recordList(storedSessions).map(normalizeSession),
  )
  const sessions = [first, ...others]
  const active = sessions.find((session) => session.id === idText(activeSessionId)) ?? first
  return { messages: active.messages, globalAssistantSessions: sessions, activeGlobalAssistantSessionId: active.id }
}

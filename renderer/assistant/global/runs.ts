// A run belongs to its session, not to the view that began it: it goes on, and writes there, whatever is shown.
import type { AppStore } from '@renderer/store'
import { createAssistantSettingsSnapshot, resolvePinnedAssistantModel } from '@shared/assistant/models'
import type { GlobalAssistantMode } from '@shared/assistant/modes'
import type { ProjectRecord } from '@shared/projects/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { MessageApi } from 'naive-ui'

export const AI_TASK_KEY = 'global-assistant-chat'
export const PROPOSAL_TASK_KEY = 'global-assistant-proposal'
export const AUDIT_TASK_KEY = 'global-assistant-audit'
export const RUN_KINDS = [AI_TASK_KEY, PROPOSAL_TASK_KEY, AUDIT_TASK_KEY] as const
type RunKind = (typeof RUN_KINDS)[number]

interface SessionPlace {
  projectId: string
  sessionId: string
}

/** As things stood when the author asked. */
export interface RunScope {
  store: AppStore
  toast: Pick<MessageApi, 'success' | 'info' | 'warning' | 'error'>
  project: ProjectRecord
  at: SessionPlace
  mode: GlobalAssistantMode
  workspace: ProjectWorkspace
}

/** Runs are the store's tracked tasks, one of each kind per session. */
export const runKey = (kind: RunKind, { projectId, sessionId }: SessionPlace) => `${kind}:${projectId}:${sessionId}`

export function taskOf(kind: RunKind, at: SessionPlace, label: string) {
  return { key: runKey(kind, at), kind: 'assistant', label, panel: 'global-assistant', projectId: at.projectId }
}

/** A session without a model takes the application's, and keeps it from then on. */
export function settingsForSession({ store, at }: RunScope) {
  const own = store.getGlobalAssistantSession(at.projectId, at.sessionId)?.model
  const model = resolvePinnedAssistantModel(own, store.appSettings.model)
  if (!own) store.updateAssistantSessionModel(model, at)
  return createAssistantSettingsSnapshot(store.appSettings, model)
}

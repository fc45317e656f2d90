import { abridge } from '@shared/workspace/abridged'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { PersistenceHost } from './types'

/** The host as saving sees it: it takes whole workspaces, of which only the changed projects travel. */
export function createAbridgingHost(api: PersistenceHost) {
  /** What the host holds of this page's state. Nothing while it takes whole workspaces only. */
  let last: Partial<WorkspacePayload> | undefined

  async function send<Answer>(payload: WorkspacePayload, request: (sent: WorkspacePayload) => Promise<Answer>) {
    if (!last) return request(payload)
    const sent = abridge(payload, last)
    last = payload
    try {
      return await request(sent)
    } catch (error) {
      // It may not have arrived.
      last &&= {}
      throw error
    }
  }

  const host: PersistenceHost = {
    saveWorkspace: (payload) => send(payload, api.saveWorkspace),
    publishWorkspaceSync: (payload) => send(payload, api.publishWorkspaceSync),
    mutateWorkspaceBatch: (request) => api.mutateWorkspaceBatch(request),
    flushWorkspaceMutations: () => api.flushWorkspaceMutations(),
    saveAppSettings: (settings) => api.saveAppSettings(settings),
  }

  return {
    host,
    allow: (allowed: boolean) => void (last = allowed ? {} : undefined),
    /** These workspaces are what the host has just given, and what it goes on from. */
    noteGiven: (workspaces: WorkspacePayload['workspaces']) => void (last &&= { workspaces }),
  }
}

import { type AbridgedPayload, abridge, OUT_OF_STEP } from '@shared/workspace/abridged'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import type { PersistenceHost } from './types'

type Workspaces = WorkspacePayload['workspaces']

const isOutOfStep = (answer: { success: boolean; code?: string }) => !answer.success && answer.code === OUT_OF_STEP

export type AbridgingHost = ReturnType<typeof createAbridgingHost>

/** The host as saving sees it: it takes whole workspaces, of which only what has changed travels. */
export function createAbridgingHost(api: PersistenceHost) {
  let takesAbridged = false
  /** What the host holds of this page's state. Nothing when that is not certain: then everything travels. */
  let last: Partial<AbridgedPayload> | undefined
  /** The workspaces of `last` as the host has them. */
  let held: Workspaces = {}
  let sentCount = 0

  async function send<Answer extends { success: boolean; code?: string }>(
    payload: WorkspacePayload,
    request: (sent: AbridgedPayload) => Promise<Answer>,
  ): Promise<Answer> {
    if (!takesAbridged) return request(payload)
    const numbered = { ...payload, __number: ++sentCount }
    const sent = last ? abridge(numbered, last, held) : numbered
    const asBefore = Object.keys(held).filter((id) => held[id] && payload.workspaces[id] === last?.workspaces?.[id])
    held = { ...payload.workspaces, ...Object.fromEntries(asBefore.map((id) => [id, held[id]!])) }
    last = numbered
    try {
      const answer = await request(sent)
      if (isOutOfStep(answer)) last = undefined
      return answer
    } catch (error) {
      // It may not have arrived.
      last = undefined
      throw error
    }
  }

  const host: PersistenceHost = {
    async saveWorkspace(payload) {
      const answer = await send(payload, api.saveWorkspace)
      // Chapter changes wait for a save, so it may come again. A publication may not: newer text could be there by now.
      return isOutOfStep(answer) ? send(payload, api.saveWorkspace) : answer
    },
    publishWorkspaceSync: (payload) => send(payload, api.publishWorkspaceSync),
    mutateWorkspaceBatch: (request) => api.mutateWorkspaceBatch(request),
    flushWorkspaceMutations: () => api.flushWorkspaceMutations(),
    saveAppSettings: (settings) => api.saveAppSettings(settings),
  }

  return {
    host,
    allow: (allowed: boolean) => void (takesAbridged = allowed),
    /** The host goes on from what it has `given`. In `unchanged` are those workspaces that the page has taken as they are. */
    noteGiven(given: Workspaces, unchanged: Workspaces): void {
      if (!takesAbridged) return
      last = { workspaces: unchanged }
      held = given
    },
    /** The same for one more book, which is `unchanged` if the page has taken it as it is. */
    noteProjectGiven(projectId: string, given: ProjectWorkspace, unchanged: ProjectWorkspace | undefined): void {
      if (!last) return
      last = { ...last, workspaces: { ...last.workspaces, ...(unchanged && { [projectId]: unchanged }) } }
      held = { ...held, [projectId]: given }
    },
  }
}

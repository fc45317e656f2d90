import { chapterKey } from '@shared/chapters/chapter-key'
import { asRecord, isRecord, isSameValue } from '@shared/values'
import { readColdChapterKeys } from '@shared/workspace/envelope'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'

/** The workspace that a writer started from. Only what it changed since is written. */
export interface WorkspaceBase {
  payload: WorkspacePayload
  /** The chapter bodies that the writer has seen, by chapter key. They hold over those of `payload`. */
  bodies: Map<string, string>
}

/** The base after `payload` was given or saved. A body that is cold in it stays known as it was. */
export function baseOf(payload: WorkspacePayload, previous?: WorkspaceBase): WorkspaceBase {
  const cold = readColdChapterKeys(payload)
  const bodies = new Map<string, string>()
  for (const [projectId, { chapters }] of Object.entries(payload.workspaces)) {
    for (const { id, content } of chapters) {
      const key = chapterKey(projectId, id)
      const body = cold.has(key) ? previous?.bodies.get(key) : content
      if (body !== undefined) bodies.set(key, body)
    }
  }
  return { payload, bodies }
}

/** What `received` does not mention at all is as in `known`: the normalizer would take it for emptied. */
function completed(received: unknown, known: object | undefined) {
  const members = asRecord(received)
  const missing = Object.entries(known ?? {}).filter(
    ([key, value]) =>
      !key.startsWith('__') && (members[key] === undefined || (Array.isArray(value) && !Array.isArray(members[key]))),
  )
  return { ...members, ...Object.fromEntries(missing) }
}

export function normalizeReceivedPayload(received: unknown, base: WorkspaceBase | undefined): WorkspacePayload {
  const payload = completed(received, base?.payload)
  if (base) {
    const workspaces = isRecord(payload.workspaces) ? { ...payload.workspaces } : {}
    for (const [id, known] of Object.entries(base.payload.workspaces)) workspaces[id] = completed(workspaces[id], known)
    payload.workspaces = workspaces
  }
  const normalized = normalizeWorkspacePayload(payload)
  const workspaces = normalized.projects.map(({ id }) => {
    const [workspace, known] = [normalized.workspaces[id], base?.payload.workspaces[id]]
    // A save mostly concerns one project; the rows of the others are already encoded.
    return [id, isSameValue(workspace, known) ? known : workspace]
  })
  return { ...normalized, workspaces: Object.fromEntries(workspaces) }
}

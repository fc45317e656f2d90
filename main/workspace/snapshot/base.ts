import { chapterKey } from '@shared/chapters/chapter-key'
import { asRecord, idText, recordList, type UnknownRecord } from '@shared/values'
import { booksOf } from '@shared/workspace/books'
import { readColdChapterKeys } from '@shared/workspace/envelope'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'

/** The workspace that a writer started from. Only what it changed since is written. */
export interface WorkspaceBase {
  payload: WorkspacePayload
  /** The chapter bodies that the writer has seen, by chapter key. They hold over those of `payload`. */
  bodies: Map<string, string>
}

/** The projects that the writer may have changed. The workspace of any other is the very object of its base. */
export function touchedProjects({ workspaces }: WorkspacePayload, base: WorkspaceBase | undefined): string[] {
  return Object.keys(workspaces).filter((id) => workspaces[id] !== base?.payload.workspaces[id])
}

/** The base after `payload` was given or saved. A body that is cold in it stays known as it was. */
export function baseOf(payload: WorkspacePayload, previous?: WorkspaceBase): WorkspaceBase {
  const touched = new Set(touchedProjects(payload, previous))
  const cold = readColdChapterKeys(payload, (projectId) => touched.has(projectId))
  const bodies = new Map(previous?.bodies)
  for (const [projectId, { chapters }] of Object.entries(previous?.payload.workspaces ?? {})) {
    if (payload.workspaces[projectId] && !touched.has(projectId)) continue
    for (const { id } of chapters) bodies.delete(chapterKey(projectId, id))
  }
  for (const projectId of touched) {
    for (const { id, content } of payload.workspaces[projectId]!.chapters) {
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
  return missing.length > 0 ? { ...members, ...Object.fromEntries(missing) } : members
}

/** Neither the payload nor its base may hold a listed project: that one is left as it is stored. */
function withListedProjects(payload: WorkspacePayload): WorkspacePayload {
  const listed = new Set(payload.projects.map(({ id }) => id))
  return { ...payload, workspaces: booksOf(payload.workspaces, (id) => listed.has(id)) }
}

/** The unchanged projects of an abridged payload are the very objects that came before. Of others it may not speak. */
function unchangedWorkspaces(received: UnknownRecord, base: WorkspacePayload): WorkspacePayload['workspaces'] {
  const kinds = new Map(base.projects.map(({ id, projectKind }) => [id, projectKind]))
  const isOfOtherKind = ({ id, projectKind }: UnknownRecord) => projectKind !== kinds.get(idText(id))
  const otherKinds = new Set(
    recordList(received.projects)
      .filter(isOfOtherKind)
      .map(({ id }) => id),
  )
  const workspaces = asRecord(received.workspaces)
  return Object.fromEntries(
    Object.entries(base.workspaces).filter(([id, known]) => (workspaces[id] ?? known) === known && !otherKinds.has(id)),
  )
}

// The same goes for a project that has changed since the base, but not since the last payload.
const normalizedForms = new WeakMap<object, ProjectWorkspace>()

export function normalizeReceivedPayload(received: unknown, base: WorkspaceBase | undefined): WorkspacePayload {
  const payload = completed(received, base?.payload)
  if (!base) return withListedProjects(normalizeWorkspacePayload(payload))
  const ids = new Set([...Object.keys(asRecord(payload.workspaces)), ...Object.keys(base.payload.workspaces)])
  const whole = [...ids].map(
    (id) => [id, completed(asRecord(payload.workspaces)[id], base.payload.workspaces[id])] as const,
  )
  const workspaces = whole.map(([id, workspace]) => [id, normalizedForms.get(workspace) ?? workspace])
  const normalized = normalizeWorkspacePayload(
    // The counts are for pages, and the store makes its own.
    { ...payload, workspaces: Object.fromEntries(workspaces), __chapterWordCounts: undefined },
    unchangedWorkspaces(payload, base.payload),
  )
  for (const [id, workspace] of whole) normalizedForms.set(workspace, normalized.workspaces[id]!)
  return withListedProjects(normalized)
}

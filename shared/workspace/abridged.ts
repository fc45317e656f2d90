// A library is tens of megabytes, and sending it holds a page up for seconds. So a page names what is the same as in
// the last workspace that passed between it and the host, and the host puts that back before it does anything else.
import { splitChapterKey } from '@shared/chapters/chapter-key'
import { asList, asRecord, isRecord } from '@shared/values'
import type { WorkspacePayload } from './types'

const LONG_LISTS = ['knowledgeDocuments', 'referenceWorks', 'coverWorkbenchHistory'] as const

export interface AbridgedPayload extends WorkspacePayload {
  /** These lists travel empty. These projects travel without workspace, cold chapter keys and word counts. */
  __unchanged?: { lists: string[]; projectIds: string[] }
}

/** The members of a payload that hold something of single projects, cut down to some of them. */
function partOf(payload: Partial<WorkspacePayload>, takes: (projectId: string) => boolean) {
  const takesChapter = (key: unknown) => takes(splitChapterKey(String(key)).projectId)
  const kept = <T>(members: Record<string, T>, takesKey: (key: string) => boolean) =>
    Object.fromEntries(
      Object.keys(members)
        .filter(takesKey)
        .map((key) => [key, members[key]!]),
    )
  return {
    workspaces: kept(payload.workspaces ?? {}, takes),
    __coldChapterIds: asList(payload.__coldChapterIds).map(String).filter(takesChapter),
    __chapterWordCounts: kept(payload.__chapterWordCounts ?? {}, takesChapter),
  }
}

/** Nothing is ever changed in place, so the same object is the same content. */
export function abridge(payload: WorkspacePayload, last: Partial<WorkspacePayload>): AbridgedPayload {
  const lists = LONG_LISTS.filter((name) => payload[name] === last[name])
  const unchanged = new Set(
    Object.keys(payload.workspaces).filter((id) => payload.workspaces[id] === last.workspaces?.[id]),
  )
  return {
    ...payload,
    ...Object.fromEntries(lists.map((name) => [name, []])),
    ...partOf(payload, (projectId) => !unchanged.has(projectId)),
    __unchanged: { lists, projectIds: [...unchanged] },
  }
}

/** The payload as its sender holds it. Anything that is not abridged is answered as it came. */
export function restore(received: AbridgedPayload, last: WorkspacePayload | undefined): WorkspacePayload {
  if (!isRecord(received) || !received.__unchanged) return received
  if (!last) throw new Error('本机工作区尚未加载')
  const { __unchanged, ...payload } = received
  const { lists, projectIds } = asRecord(__unchanged)
  const unchanged = new Set(asList(projectIds))
  const kept = partOf(last, (projectId) => unchanged.has(projectId))
  return {
    ...payload,
    ...Object.fromEntries(LONG_LISTS.filter((name) => asList(lists).includes(name)).map((name) => [name, last[name]])),
    workspaces: { ...kept.workspaces, ...payload.workspaces },
    __coldChapterIds: [...kept.__coldChapterIds, ...asList(payload.__coldChapterIds).map(String)],
    __chapterWordCounts: { ...kept.__chapterWordCounts, ...payload.__chapterWordCounts },
  }
}

// A library is tens of megabytes, and sending it holds a page up for seconds. So a page names what is the same as in
// the last workspace that passed between it and the host, and the host puts that back before it does anything else.
import { chapterKey, ofProjects } from '@shared/chapters/chapter-key'
import { asList, asRecord, isRecord, isSameValue } from '@shared/values'
import { booksOf } from './books'
import type { ProjectWorkspace, WorkspacePayload } from './types'

const LONG_LISTS = ['knowledgeDocuments', 'referenceWorks', 'coverWorkbenchHistory'] as const

/** The host does not hold what a payload was abridged against. The page then sends all of it. */
export const OUT_OF_STEP = 'WORKSPACE_OUT_OF_STEP'

/**
 * What the host holds of the members of a project that has changed: all of one, or of a list the places of its records
 * there. -1 stands for the next record that travels.
 */
type HeldMembers = Record<string, true | number[]>

export interface AbridgedPayload extends WorkspacePayload {
  /** Counts what a page has sent. What the host has given has no number. */
  __number?: number
  __unchanged?: {
    /** The number of the payload that this one is abridged against. */
    after?: number
    /** These lists travel empty. */
    lists: string[]
    /** These projects travel without workspace, cold chapter keys and word counts. */
    projectIds: string[]
    members: Record<string, HeldMembers>
    /** The same for the list of projects. */
    shelf?: { projects: number[] }
  }
}

type Workspaces = WorkspacePayload['workspaces']

const outOfStep = () => Object.assign(new Error('这次保存没有完成，马上会重试'), { code: OUT_OF_STEP })

/** Going through the counts themselves would take as long as the library is large. */
const countsOf = ({ __chapterWordCounts: counts = {} }: Partial<WorkspacePayload>, workspaces: Workspaces) =>
  Object.fromEntries(
    Object.entries(workspaces)
      .flatMap(([projectId, { chapters }]) => chapters.map(({ id }) => chapterKey(projectId, id)))
      .flatMap((key) => (key in counts ? [[key, counts[key]!]] : [])),
  )

/** The count of a chapter that is gone may stay: nobody asks for it. */
const withCounts = (held: Record<string, number> = {}, arrived: Record<string, number> = {}) =>
  Object.keys(arrived).every((key) => held[key] === arrived[key]) ? held : { ...held, ...arrived }

const coldKeysOf = ({ __coldChapterIds = [] }: Partial<WorkspacePayload>, takes: (projectId: string) => boolean) =>
  __coldChapterIds.filter(ofProjects(takes))

function placesIn(held: unknown[], list: unknown[]): number[] {
  const places = new Map(held.map((record, place) => [asRecord(record).id, place]))
  return list.map((record) => {
    const place = places.get(asRecord(record).id) ?? -1
    return isSameValue(held[place], record) ? place : -1
  })
}

function abridgeWorkspace(workspace: ProjectWorkspace, held: object = {}) {
  const before = asRecord(held)
  const members: HeldMembers = {}
  const travelling: unknown[][] = []
  for (const [name, value] of Object.entries(workspace)) {
    const known = before[name]
    if (name in before && isSameValue(value, known)) members[name] = true
    else if (Array.isArray(value) && Array.isArray(known)) {
      const places = placesIn(known, value)
      members[name] = places
      travelling.push([name, value.filter((_, index) => places[index] === -1)])
    } else travelling.push([name, value])
  }
  return { members, travelling: Object.fromEntries(travelling) }
}

function restoreMembers(travelling: object, members: object, held: object): object {
  const before = asRecord(held)
  const restored = Object.entries(members).map(([name, places]) => {
    if (places === true) return [name, before[name]]
    const [known, arrived] = [asList(before[name]), asList(asRecord(travelling)[name]).values()]
    return [name, asList(places).map((place) => (place === -1 ? arrived.next().value : known[Number(place)]))]
  })
  return { ...travelling, ...Object.fromEntries(restored) }
}

/**
 * Nothing is ever changed in place, so the same object is the same content. `held` has the workspaces as the host does:
 * what it gave may differ from what the page has made of it in `last`.
 */
export function abridge(
  payload: AbridgedPayload,
  last: Partial<AbridgedPayload>,
  held: Workspaces = last.workspaces ?? {},
): AbridgedPayload {
  const lists = LONG_LISTS.filter((name) => payload[name] === last[name])
  const unchanged = new Set(
    Object.keys(payload.workspaces).filter((id) => payload.workspaces[id] === last.workspaces?.[id]),
  )
  const isChanged = (projectId: string) => !unchanged.has(projectId)
  const changed = booksOf(payload.workspaces, isChanged)
  const abridged = Object.entries(changed).map(
    ([projectId, workspace]) => [projectId, abridgeWorkspace(workspace, held[projectId])] as const,
  )
  const shelf = last.projects && { projects: placesIn(last.projects, payload.projects) }
  return {
    ...payload,
    ...Object.fromEntries(lists.map((name) => [name, []])),
    projects: payload.projects.filter((_, index) => !shelf || shelf.projects[index] === -1),
    __coldChapterIds: coldKeysOf(payload, isChanged),
    __chapterWordCounts: countsOf(payload, changed),
    workspaces: Object.fromEntries(abridged.map(([projectId, { travelling }]) => [projectId, travelling])),
    __unchanged: {
      after: last.__number,
      lists,
      projectIds: [...unchanged],
      members: Object.fromEntries(abridged.map(([projectId, { members }]) => [projectId, members])),
      shelf,
    },
  }
}

/** The payload as its sender holds it. Anything that is not abridged is answered as it came. */
export function restore(received: AbridgedPayload, last: AbridgedPayload | undefined): AbridgedPayload {
  if (!isRecord(received) || !received.__unchanged) return received
  if (!last) throw new Error('本机工作区尚未加载')
  const { __unchanged, ...payload } = received
  const { after, lists, projectIds, members, shelf } = asRecord(__unchanged)
  // Put together from anything else, it would bring back what the author has changed since.
  if (after !== last.__number) throw outOfStep()
  const unchanged = new Set(asList(projectIds))
  const abridged = Object.entries(asRecord(members)).filter(([, held]) => Object.keys(asRecord(held)).length > 0)
  const needed = [...unchanged, ...abridged.map(([projectId]) => projectId)]
  // A book that the page was given while it sent the last one. What is not put back would pass for deleted.
  if (needed.some((projectId) => !Object.hasOwn(last.workspaces, String(projectId)))) throw outOfStep()
  const isHeld = (projectId: string) => unchanged.has(projectId)
  const changed = Object.entries(asRecord(payload.workspaces)).map(([projectId, workspace]) => [
    projectId,
    restoreMembers(asRecord(workspace), asRecord(asRecord(members)[projectId]), asRecord(last.workspaces[projectId])),
  ])
  return {
    ...payload,
    ...Object.fromEntries(LONG_LISTS.filter((name) => asList(lists).includes(name)).map((name) => [name, last[name]])),
    ...restoreMembers({ projects: payload.projects }, asRecord(shelf), last),
    workspaces: { ...booksOf(last.workspaces, isHeld), ...Object.fromEntries(changed) },
    __coldChapterIds: coldKeysOf(last, isHeld).concat(asList(payload.__coldChapterIds).map(String)),
    __chapterWordCounts: withCounts(last.__chapterWordCounts, payload.__chapterWordCounts),
  }
}

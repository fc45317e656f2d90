import { applyChange } from '@shared/changes/apply-change'
import { overwrittenTexts } from '@shared/changes/overwritten-texts'
import type { AppSettingsRecord } from '@shared/channels/workspace'
import { chapterKey } from '@shared/chapters/chapter-key'
import { chapterFieldsOf, withMutation, withMutations } from '@shared/mutations/apply'
import type { WorkspaceMutation } from '@shared/mutations/types'
import { textFingerprint } from '@shared/text/fingerprint'
import { asRecord, isRecord, recordList } from '@shared/values'
import { booksOf, withBooks } from '@shared/workspace/books'
import { readPatchSerial, readReplacedBodies } from '@shared/workspace/envelope'
import { type PagePatch, shelfPartOf, withPagePatch, withPagePatches } from '@shared/workspace/patch'
import type { OverwrittenText, Works, WorkspacePayload } from '@shared/workspace/types'
import type { WorkspaceBase } from './snapshot/base'
import type { SavedRow } from './snapshot/heard'

type NumberedPatch = PagePatch & { serial: number; saved: readonly SavedRow[] }

/** What the host knows of the workspace that one window holds. */
export interface PageState {
  /** What the page was last given or last saved. */
  base?: WorkspaceBase
  /** What the last payload was called of which the changes are written. */
  receipt?: string
  /** What the page has been sent since, and has taken in or not: each payload says how far it has come. */
  patches?: NumberedPatch[]
  /** Its last publication that no save has overtaken, as it was sent. `serial` tells it from the next one. */
  publication?: { serial: number; payload: WorkspacePayload }
  /** The last workspace that the page sent, or was given as a new base: what it abridges the next one against. */
  lastPassed?: WorkspacePayload
  /** What of it the other windows have been sent. The pictures of the rest are still to be looked through. */
  shared?: WorkspacePayload['workspaces']
  /**
   * By chapter key the fingerprints of the text that the page has written last, and of the one that it claimed to replace.
   * None once it has read another text.
   */
  written?: Map<string, { own: string; claimed: unknown }>
  /** By chapter key what the page has held before the text that it has read last. Whoever types on is not shown that. */
  held?: Map<string, string[]>
  /**
   * By generation, its states before the deletions that it may not have heard of yet. A page that reloads in that
   * moment cannot send its changes again, and they can only be told against the base that it had.
   */
  earlier?: Map<number, PageState>
  loadFailed?: boolean
  /** It takes digests of versions and de-AI texts. One of an older release does not know them. */
  takesDigests?: boolean
}

/** Others may save so often between two saves of the page. */
const MOST_HELD = 4

const isSameList = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((entry, index) => entry === b[index])

const patched = new WeakMap<WorkspacePayload, { patches: NumberedPatch[]; payload: WorkspacePayload }>()

/** A page names a patch as soon as it arrives, but takes it in only when it has loaded the project. */
function isTakenInto(payload: unknown): (patch: NumberedPatch) => boolean {
  const serial = readPatchSerial(payload)
  const held = new Set(recordList(asRecord(payload).projects).map(({ id }) => id))
  return (patch) => patch.serial <= serial && held.has(patch.projectId)
}

/** The page's payload with what it has not taken in yet. */
export const withMissingPatches = (page: PageState, payload: WorkspacePayload): WorkspacePayload =>
  withPagePatches(payload, unheardPatches(page, payload))

/**
 * The base of a payload that says up to which patch it holds them. Without these, what it has from a teammate would pass
 * for the author's edit, and be written over what the teammate has made of it since.
 */
export function baseOfPayload({ base, patches = [] }: PageState, received: unknown): WorkspaceBase | undefined {
  const taken = patches.filter(isTakenInto(received))
  if (!base || taken.length === 0) return base
  const known = patched.get(base.payload)
  if (known && isSameList(known.patches, taken)) return { ...base, payload: known.payload }
  const payload = taken.reduce(withPagePatch, base.payload)
  patched.set(base.payload, { patches: taken, payload })
  return { ...base, payload }
}

/** What others have written and the page has not taken in. */
export function unheardPatches({ patches = [] }: PageState, received: unknown): NumberedPatch[] {
  const isTaken = isTakenInto(received)
  return patches.filter((patch) => !isTaken(patch))
}

export const savedMeanwhile = (page: PageState, received: unknown): SavedRow[] =>
  unheardPatches(page, received).flatMap(({ saved }) => saved)

/**
 * What others have written where the page writes otherwise before it has heard of that. It may never hear of it: its window
 * closes, or its browser was away and reads everything anew after this save.
 */
export function unheardTexts(page: PageState, received: unknown, payload: WorkspacePayload): OverwrittenText[] {
  const unheard = unheardPatches(page, received)
  const base = baseOfPayload(page, received)?.payload
  if (!base || unheard.length === 0) return []
  // Of a book that the page deletes nothing is wanted.
  const concerned = new Set(unheard.map(({ projectId }) => projectId).filter((id) => payload.workspaces[id]))
  const worksOf = ({ projects, workspaces }: WorkspacePayload): Works => ({
    projects: projects.filter(({ id }) => concerned.has(id)),
    workspaces: booksOf(workspaces, (id) => concerned.has(id)),
  })
  const [before, now] = [worksOf(base), worksOf(unheard.reduce(withPagePatch, base))]
  const { value, contested } = applyChange(now, { base: before, own: worksOf(payload) }, { late: 'stands' })
  // Another window may have saved what this page had only published.
  const known = page.publication ? [before, page.publication.payload] : [before]
  return overwrittenTexts(contested, value, known)
}

/** The page goes on from this payload. */
export function dropTakenPatches(page: PageState, received: unknown): void {
  page.patches &&= unheardPatches(page, received)
}

/** Oldest first. */
export const statesOf = (page: PageState): PageState[] => [...(page.earlier?.values() ?? []), page]

/** `given` may speak of others, too. */
function withBookOf(held: WorkspacePayload, given: WorkspacePayload, projectId: string): WorkspacePayload {
  const isListed = held.projects.some(({ id }) => id === projectId)
  const {
    projects,
    workspaces,
    __coldChapterIds = [],
    __chapterWordCounts,
  } = withBooks(given, (id) => id === projectId)
  return {
    ...held,
    projects: isListed ? held.projects : [...held.projects, ...projects.filter(({ id }) => id === projectId)],
    workspaces: { ...held.workspaces, ...workspaces },
    __coldChapterIds: [...(held.__coldChapterIds ?? []), ...__coldChapterIds],
    __chapterWordCounts: { ...held.__chapterWordCounts, ...__chapterWordCounts },
  }
}

/** The page takes this one book over from a payload that it was given. */
export function noteProjectGiven(page: PageState, given: WorkspacePayload, projectId: string): void {
  const { base, lastPassed, patches } = page
  if (!base || !given.workspaces[projectId]) return
  base.payload = withBookOf(base.payload, given, projectId)
  if (lastPassed) page.lastPassed = withBookOf(lastPassed, given, projectId)
  // The book came with these in it, though the page may not have named them yet.
  page.patches = patches?.map((patch) => (patch.projectId === projectId ? { ...patch, ...shelfPartOf(patch) } : patch))
}

/**
 * The page has sent this. It lacks the books that were on their way to the page, which the next one is abridged against, too:
 * refused, the last publication of a page that reloads would be lost.
 */
export function notePassed(page: PageState, payload: WorkspacePayload): void {
  const { lastPassed } = page
  const onTheirWay = payload.projects.filter(({ id }) => !payload.workspaces[id] && lastPassed?.workspaces[id])
  page.lastPassed = onTheirWay.reduce((passed, { id }) => withBookOf(passed, lastPassed!, id), payload)
}

/** A page that sends in this generation has carried its changes over from the earlier ones. */
export function noteGenerationReached({ earlier }: PageState, reached: number): void {
  for (const generation of earlier?.keys() ?? []) if (generation < reached) earlier?.delete(generation)
}

// What is saved or read by another road must reach the publication as well as the base. The publication would
// otherwise differ from the base by its older value, and bring that back when it is written.

function revisePublication(page: PageState, revise: (payload: WorkspacePayload) => Partial<WorkspacePayload>): void {
  if (!page.publication) return
  const { serial, payload } = page.publication
  page.publication = { serial, payload: { ...payload, ...revise(payload) } }
}

const basesOf = (page: PageState) => statesOf(page).flatMap(({ base }) => base ?? [])

function bodiesOf(mutations: WorkspaceMutation[]): Map<string, string> {
  const bodies = new Map<string, string>()
  for (const mutation of mutations) {
    const { content } = chapterFieldsOf(mutation)
    if (content !== undefined) bodies.set(chapterKey(mutation.projectId, mutation.entityId), content)
  }
  return bodies
}

/** On arrival, since a publication that comes later holds newer text than the batch. */
export function noteMutationsSent(page: PageState, mutations: WorkspaceMutation[]): void {
  const bodies = bodiesOf(mutations)
  for (const state of statesOf(page)) {
    revisePublication(state, ({ workspaces, __coldChapterIds }) => ({
      workspaces: withMutations(workspaces, mutations),
      __coldChapterIds: __coldChapterIds?.filter((key) => !bodies.has(key)),
    }))
  }
}

/** A patch from before the mutation has the older value of its fields. */
function revisePatch(patch: NumberedPatch, mutations: WorkspaceMutation[]): NumberedPatch {
  const changes = patch.changes.map((change) => {
    const later = mutations.filter(({ entityId }) => change.entityType === 'chapter' && change.entityId === entityId)
    if (later.length === 0 || !isRecord(change.payload)) return change
    return { ...change, payload: later.reduce(withMutation, change.payload) }
  })
  return { ...patch, changes }
}

// Until a page hears that its text is saved, it claims to replace the one before, and its own would pass for unseen.

export function noteBodyWritten(page: PageState, key: string, body: string, claimed: unknown): void {
  page.written ??= new Map()
  page.written.set(key, { claimed, own: textFingerprint(body) })
}

function replacedBody<Claim>({ written }: PageState, key: string, claimed: Claim): Claim | string {
  const last = written?.get(key)
  return last && last.claimed === claimed ? last.own : claimed
}

export function replacedBodies(page: PageState, received: unknown): ReadonlyMap<string, unknown> {
  return new Map([...readReplacedBodies(received)].map(([key, claimed]) => [key, replacedBody(page, key, claimed)]))
}

export function withReplacedBody(page: PageState, mutation: WorkspaceMutation): WorkspaceMutation {
  if (mutation.entityType !== 'chapter' || !mutation.replaces) return mutation
  const key = chapterKey(mutation.projectId, mutation.entityId)
  const replaces = replacedBody(page, key, mutation.replaces)
  const known = [page.base?.bodies.get(key) ?? '', ...(page.held?.get(key) ?? [])]
  return { ...mutation, replaces, replacedText: known.find((text) => textFingerprint(text) === replaces) }
}

export function noteMutationsSaved(page: PageState, mutations: WorkspaceMutation[]): void {
  for (const mutation of mutations) {
    const { content } = chapterFieldsOf(mutation)
    if (mutation.entityType !== 'chapter' || content === undefined) continue
    noteBodyWritten(page, chapterKey(mutation.projectId, mutation.entityId), content, mutation.replaces)
  }
  for (const state of statesOf(page)) state.patches = state.patches?.map((patch) => revisePatch(patch, mutations))
  for (const base of basesOf(page)) {
    base.payload = { ...base.payload, workspaces: withMutations(base.payload.workspaces, mutations) }
    for (const [key, body] of bodiesOf(mutations)) base.bodies.set(key, body)
  }
}

export function noteSettingsSent(page: PageState, settings: AppSettingsRecord): void {
  for (const state of statesOf(page)) revisePublication(state, () => settings)
}

export function noteSettingsSaved(page: PageState, settings: AppSettingsRecord): void {
  for (const base of basesOf(page)) base.payload = { ...base.payload, ...settings }
}

export function noteBodyRead(page: PageState, projectId: string, chapterId: string, body: string): void {
  for (const state of page.earlier?.values() ?? []) noteBodyRead(state, projectId, chapterId, body)
  const key = chapterKey(projectId, chapterId)
  const published = page.publication?.payload.workspaces[projectId]?.chapters?.find(({ id }) => id === chapterId)
  if (published && published.content === page.base?.bodies.get(key)) {
    revisePublication(page, ({ __coldChapterIds = [] }) => ({ __coldChapterIds: [...__coldChapterIds, key] }))
  }
  page.held ??= new Map()
  page.held.set(key, [page.base?.bodies.get(key) ?? '', ...(page.held.get(key) ?? [])].slice(0, MOST_HELD))
  page.base?.bodies.set(key, body)
  if (page.written?.get(key)?.own !== textFingerprint(body)) page.written?.delete(key)
}

/**
 * A text that another window has written reaches a page by itself. Published as the page's own, it would later be written
 * over what the other has made of it since.
 */
export function notePublishedAsStored(
  { base }: PageState,
  projectIds: readonly string[],
  { workspaces, __coldChapterIds }: WorkspacePayload,
  readStored: (projectId: string, chapterId: string) => string | undefined,
): void {
  const cold = new Set(__coldChapterIds)
  for (const projectId of projectIds) {
    for (const { id, content } of workspaces[projectId]?.chapters ?? []) {
      const key = chapterKey(projectId, id)
      if (!base || !content || cold.has(key) || base.bodies.get(key) === content) continue
      if (readStored(projectId, id) === content) base.bodies.set(key, content)
    }
  }
}

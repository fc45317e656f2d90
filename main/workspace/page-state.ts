import type { AppSettingsRecord } from '@shared/channels/workspace'
import { chapterKey } from '@shared/chapters/chapter-key'
import { chapterFieldsOf, withMutations } from '@shared/mutations/apply'
import type { WorkspaceMutation } from '@shared/mutations/types'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { WorkspaceBase } from './snapshot/base'

/** What the host knows of the workspace that one window holds. */
export interface PageState {
  /** What the page was last given or last saved. */
  base?: WorkspaceBase
  /** Its last publication that no save has overtaken, as it was sent. `serial` tells it from the next one. */
  publication?: { serial: number; payload: WorkspacePayload }
  /** The last workspace that the page sent, or was given as a new base: what it abridges the next one against. */
  lastPassed?: WorkspacePayload
  /**
   * By generation, its states before the deletions that it may not have heard of yet. A page that reloads in that
   * moment cannot send its changes again, and they can only be told against the base that it had.
   */
  earlier?: Map<number, PageState>
  loadFailed?: boolean
}

/** Oldest first. */
export const statesOf = (page: PageState): PageState[] => [...(page.earlier?.values() ?? []), page]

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

export function noteMutationsSaved(page: PageState, mutations: WorkspaceMutation[]): void {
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
  page.base?.bodies.set(key, body)
}

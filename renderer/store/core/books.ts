import { platformApi } from '@renderer/platform/api'
import { ofProjects } from '@shared/chapters/chapter-key'
import { normalizeProjectSummary } from '@shared/projects/normalize'
import { errorMessage, finiteNumber, isSameValue } from '@shared/values'
import { readChapterWordCounts, readColdChapterKeys } from '@shared/workspace/envelope'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { AbridgingHost } from '../persistence/abridging-host'
import type { WorkspacePersistence } from '../persistence/scheduler'
import type { BodyLedger } from './body-ledger'
import { createListeners } from './listeners'
import type { SnapshotRevision } from './snapshot-revision'
import type { StoreState } from './state'
import type { Workspaces } from './workspaces'

interface BooksDeps {
  state: StoreState
  ledger: BodyLedger
  workspaces: Workspaces
  revision: SnapshotRevision
  persistence: WorkspacePersistence
  abridging: AbridgingHost
  notify(text: string): void
}

/**
 * Brings books into memory. The page lists every project from its start; the records of one come when somebody needs
 * them, and stay.
 */
export function createBooks({ state, ledger, workspaces, revision, persistence, abridging, notify }: BooksDeps) {
  const loads = new Map<string, Promise<boolean>>()
  const arrivals = createListeners<[projectId: string]>()
  /** By project, the last patch that its book had in it when it came. */
  const heldSince = new Map<string, number>()

  function put(given: WorkspacePayload, projectId: string): void {
    const stored = given.workspaces[projectId]!
    const isOwn = ofProjects((id) => id === projectId)
    const counts = Object.entries(readChapterWordCounts(given)).filter(([key]) => isOwn(key))
    persistence.receiveProject(given, projectId)
    ledger.takeStored([...readColdChapterKeys(given)].filter(isOwn), counts)
    revision.ignoring(() => {
      if (!workspaces.findProject(projectId)) {
        const project = given.projects
          .filter(({ id }) => id === projectId)
          .map((entry) => normalizeProjectSummary(entry))
        state.projects.value = [...state.projects.value, ...project]
      }
      const workspace = workspaces.normalizeWorkspaceForProject(projectId, stored)
      state.projectWorkspaces.value = { ...state.projectWorkspaces.value, [projectId]: workspace }
    })
    const held = workspaces.getProjectWorkspace(projectId)
    abridging.noteProjectGiven(projectId, stored, isSameValue(held, stored) ? held : undefined)
    // The host refuses text for an episode that exists only here.
    if (held.chapters.length > stored.chapters.length) persistence.schedulePersist('fast')
  }

  /** Answers whether the project is there. */
  async function load(projectId: string): Promise<boolean> {
    const epoch = state.webWorkspaceEpoch.value
    const wasListed = workspaces.findProject(projectId) !== undefined
    while (true) {
      const answer = await platformApi.loadWorkspace({ partial: true, projectId, opens: true, takesDigests: true })
      if (epoch !== state.webWorkspaceEpoch.value) return false
      if (!answer.success) throw new Error(answer.error)
      const { payload, patchSerial = 0 } = answer
      // It was deleted here or elsewhere meanwhile.
      if (!payload.workspaces?.[projectId] || (wasListed && !workspaces.findProject(projectId))) return false
      if (workspaces.findWorkspace(projectId)) return true
      // The host has replaced the works since it gave this answer.
      if ((finiteNumber(answer.cloudSyncGeneration) ?? 0) < state.cloudSyncGeneration.value) continue
      heldSince.set(projectId, patchSerial)
      put(payload, projectId)
      arrivals.call(projectId)
      return true
    }
  }

  async function tryLoad(projectId: string): Promise<boolean> {
    try {
      return await load(projectId)
    } catch (error) {
      console.error('[workspace] loading a book failed:', error)
      const name = workspaces.findProject(projectId)?.title ?? ''
      notify(`作品《${name}》读取失败，请稍后重试：${errorMessage(error)}`)
      return false
    } finally {
      loads.delete(projectId)
    }
  }

  /**
   * Resolves when the project's book is in memory. False when there is no such project, or its book cannot be read. All
   * get the same promise, so that who has waited writes before `settled` is over.
   */
  function ensureProjectWorkspace(projectId: string): Promise<boolean> {
    if (workspaces.findWorkspace(projectId)) return Promise.resolve(true)
    if (!projectId || !state.hasLoadedWorkspace.value) return Promise.resolve(false)
    const load = loads.get(projectId) ?? tryLoad(projectId)
    loads.set(projectId, load)
    return load
  }

  /** For what ends in a book, opened or not: at once when it is in memory, else as soon as it has come. */
  function whenHeld(projectId: string, work: () => void): void {
    if (workspaces.findWorkspace(projectId)) work()
    else void ensureProjectWorkspace(projectId).then((isHeld) => isHeld && work())
  }

  return {
    ensureProjectWorkspace,
    whenHeld,
    /** Told as soon as a book is in memory, before anybody who has waited for it goes on. */
    onArrival: arrivals.add,
    isOnItsWay: (projectId: string) => loads.has(projectId),
    /** Nobody has asked for it yet. When it comes, it has all that the host has stored until then. */
    isOnShelf: (projectId: string) =>
      workspaces.findProject(projectId) !== undefined && !workspaces.findWorkspace(projectId) && !loads.has(projectId),
    /** Whether the book came with this patch in it. */
    cameWith: (projectId: string, serial: number) => serial <= (heldSince.get(projectId) ?? -1),
    areComing: () => loads.size > 0,
    settled: () => Promise.allSettled(loads.values()),
    reset(): void {
      loads.clear()
      heldSince.clear()
    },
  }
}

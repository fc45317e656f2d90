import { isOneOf, isRecord } from '@shared/values'
import type { WorkspaceAssetLibrarySnapshot } from './types'

export interface AssetLibrarySnapshotResult {
  success: boolean
  projectId?: string
  cloudProjectId?: string
  skipped?: boolean
  snapshot?: unknown
  /** The status code of a failed web request. */
  status?: number
}

export interface PublishedAssetLibrary extends WorkspaceAssetLibrarySnapshot {
  cloudProjectId?: string
}

export interface WebAssetLibraryReader {
  /** Reads again; any number of calls during a read lead to one further read. */
  invalidate(): void
  /** Publishes null and drops a read in flight. */
  revokeAccess(): void
  dispose(): void
}

const NO_ACCESS_STATUSES = [401, 403, 404]

function isSnapshot(value: unknown): value is WorkspaceAssetLibrarySnapshot {
  if (!isRecord(value)) return false
  return [value.nodes, value.media, value.refs].every((list) => Array.isArray(list) && list.every(isRecord))
}

/** Keeps a project's team asset library current. A failed or malformed read leaves the last snapshot in place. */
export function createWebAssetLibraryReader(
  projectId: string,
  read: () => Promise<AssetLibrarySnapshotResult | null | undefined>,
  publish: (library: PublishedAssetLibrary | null) => void,
): WebAssetLibraryReader {
  let active = true
  let pending = false
  let running = false
  let generation = 0

  async function tryRead() {
    try {
      return await read()
    } catch {
      return null
    }
  }

  function accept(result: AssetLibrarySnapshotResult): void {
    if (result.projectId && result.projectId !== projectId) return
    if (!result.success) {
      if (isOneOf(result.status, NO_ACCESS_STATUSES)) publish(null)
    } else if (!pending && !result.skipped && isSnapshot(result.snapshot)) {
      publish({ ...result.snapshot, cloudProjectId: result.cloudProjectId })
    }
  }

  async function drain(): Promise<void> {
    try {
      while (active && pending) {
        pending = false
        const startedIn = generation
        const result = await tryRead()
        if (active && startedIn === generation && result) accept(result)
      }
    } finally {
      running = false
    }
  }

  return {
    invalidate() {
      if (!active) return
      pending = true
      if (running) return
      running = true
      queueMicrotask(() => void drain())
    },
    revokeAccess() {
      if (!active) return
      generation++
      pending = false
      publish(null)
    },
    dispose() {
      active = false
    },
  }
}

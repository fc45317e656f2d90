import type { ImageEntityType } from '@shared/images/types'
import { errorMessage, parseJson } from '@shared/values'
import type { NewImages } from '@shared/workspace/patch'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { onScopeDispose, shallowRef } from 'vue'
import { sharedCloudSession } from '../cloud-session'
import type { StoreCore } from '../core'
import { createListeners } from '../core/listeners'
import {
  collectWorkspaceImageAdditions,
  markWorkspaceImageUnreadRecord,
  normalizeWorkspaceImageUnreadLedger,
  type WorkspaceImageUnreadLedger,
  withoutUnreadRecords,
  workspaceImageEntityOwnsAnyPath,
  workspaceImageUnreadKey,
} from './unread-ledger'

const STORAGE_KEY = 'plotvane:workspace-image-unread'

export type ImageUnread = ReturnType<typeof createImageUnread>

const currentScopeId = () => sharedCloudSession.value?.user.id || 'local'

function readLedger(): WorkspaceImageUnreadLedger {
  try {
    return normalizeWorkspaceImageUnreadLedger(parseJson(localStorage.getItem(STORAGE_KEY)))
  } catch {
    return {}
  }
}

/** Marks images that arrived while the author looked elsewhere. The marks live in page storage only. */
export function createImageUnread({ workspaces }: StoreCore) {
  const ledger = shallowRef(readLedger())
  const resolveGeneration = shallowRef(0)
  const arrivals = createListeners<[imagePaths: string[]]>()

  /** Another window marks and clears, too, and each writes the whole ledger. */
  function followOthers({ key, newValue }: StorageEvent): void {
    if (key === STORAGE_KEY) ledger.value = normalizeWorkspaceImageUnreadLedger(parseJson(newValue))
  }
  window.addEventListener('storage', followOthers)
  onScopeDispose(() => window.removeEventListener('storage', followOthers))

  const targetOf = (projectId: string, entityType: ImageEntityType, entityId: string) => ({
    scopeId: currentScopeId(),
    projectId,
    entityType,
    entityId,
  })

  function setLedger(next: WorkspaceImageUnreadLedger): void {
    if (next === ledger.value) return
    ledger.value = next
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(next))
    } catch (error) {
      console.warn('[workspace-image-unread] persist failed:', errorMessage(error))
    }
  }

  function markWorkspaceImageUnread(
    projectId: string,
    type: ImageEntityType,
    id: string,
    imagePaths: readonly string[],
  ) {
    setLedger(markWorkspaceImageUnreadRecord(ledger.value, { ...targetOf(projectId, type, id), imagePaths }))
  }

  function clearWorkspaceImageUnread(projectId: string, type: ImageEntityType, id: string): void {
    const cleared = workspaceImageUnreadKey(targetOf(projectId, type, id))
    setLedger(withoutUnreadRecords(ledger.value, (_, key) => key === cleared))
  }

  function clearWorkspaceImageUnreadForProject(projectId: string): void {
    const scopeId = currentScopeId()
    setLedger(withoutUnreadRecords(ledger.value, (mark) => mark.scopeId === scopeId && mark.projectId === projectId))
  }

  /** A mark shows only while the entity still owns one of its images. */
  function hasWorkspaceImageUnread(projectId: string, type: ImageEntityType, id: string): boolean {
    const mark = ledger.value[workspaceImageUnreadKey(targetOf(projectId, type, id))]
    const workspace = mark && workspaces.findWorkspace(projectId)
    return !!mark && !!workspace && workspaceImageEntityOwnsAnyPath(workspace, mark)
  }

  function markNewImages(projectId: string, additions: readonly NewImages[]): void {
    if (additions.length === 0) return
    const mark = (marks: WorkspaceImageUnreadLedger, addition: NewImages) =>
      markWorkspaceImageUnreadRecord(marks, { scopeId: currentScopeId(), projectId, ...addition })
    setLedger(additions.reduce(mark, ledger.value))
    arrivals.call(additions.flatMap(({ imagePaths }) => imagePaths))
    resolveGeneration.value += 1
  }

  function markWorkspaceImageAdditions(projectId: string, previous: ProjectWorkspace, next: ProjectWorkspace): void {
    markNewImages(projectId, collectWorkspaceImageAdditions(previous, next))
  }

  return {
    workspaceImageUnreadLedger: ledger,
    /** Rises when images have arrived, so that image views resolve theirs again. */
    workspaceImageResolveGeneration: resolveGeneration,
    /** Tells of arrived images before the generation rises, so that a cache can forget that it missed them. */
    onWorkspaceImagesArrived: arrivals.add,
    markWorkspaceImageUnread,
    clearWorkspaceImageUnread,
    clearWorkspaceImageUnreadForProject,
    hasWorkspaceImageUnread,
    markNewImages,
    markWorkspaceImageAdditions,
  }
}

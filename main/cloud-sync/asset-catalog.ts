import { listedImages } from '@shared/images/file-fields'
import { isSameValue } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'

const MAX_ASSET_CATALOG_EVENT_ENTITIES = 200
const MAX_ASSET_CATALOG_EVENT_PATHS = 1000

interface AssetCatalogChange {
  projectId: string
  /** Characters, scenes and props whose pictures are others now. */
  entityIds: string[]
  /** Their old and new pictures. */
  changedPaths: string[]
  /** One of the lists was too long. */
  truncated: boolean
}

type Paths = Map<string, string[]>

function imagePathsById(payload: WorkspacePayload | undefined, projectId: string): Paths {
  const workspace = payload?.workspaces[projectId]
  if (!workspace) return new Map()
  const { characters, sceneLocations = [], propItems = [] } = workspace
  return new Map([
    ...characters.map((record) => [`character:${record.id}`, listedImages('character', record)] as const),
    ...sceneLocations.map((record) => [`scene:${record.id}`, listedImages('scene_location', record)] as const),
    ...propItems.map((record) => [`prop:${record.id}`, listedImages('prop_item', record)] as const),
  ])
}

/** The pictures that a write has changed, project by project. */
export function workspaceAssetCatalogChanges(
  previous: WorkspacePayload | undefined,
  next: WorkspacePayload,
): AssetCatalogChange[] {
  const projectIds = new Set([...Object.keys(previous?.workspaces ?? {}), ...Object.keys(next.workspaces)])
  return [...projectIds].flatMap((projectId) => {
    if (previous?.workspaces[projectId] === next.workspaces[projectId]) return []
    const before = imagePathsById(previous, projectId)
    const after = imagePathsById(next, projectId)
    const changed = [...new Set([...before.keys(), ...after.keys()])].filter(
      (key) => !isSameValue(before.get(key) ?? [], after.get(key) ?? []),
    )
    if (changed.length === 0) return []
    const entityIds = changed.map((key) => key.slice(key.indexOf(':') + 1))
    const paths = [...new Set(changed.flatMap((key) => [...(before.get(key) ?? []), ...(after.get(key) ?? [])]))]
    return {
      projectId,
      entityIds: entityIds.slice(0, MAX_ASSET_CATALOG_EVENT_ENTITIES),
      changedPaths: paths.slice(0, MAX_ASSET_CATALOG_EVENT_PATHS),
      truncated: entityIds.length > MAX_ASSET_CATALOG_EVENT_ENTITIES || paths.length > MAX_ASSET_CATALOG_EVENT_PATHS,
    }
  })
}

type AssetCatalogListener = (changes: AssetCatalogChange[]) => unknown

export type AssetCatalogNotice = ReturnType<typeof createAssetCatalogNotice>

/** Tells its listeners which pictures changed. While there is none, nothing is compared. */
export function createAssetCatalogNotice() {
  const listeners = new Set<AssetCatalogListener>()
  return {
    assetCatalogListeners: listeners,
    emitAssetCatalogChanges(previous: WorkspacePayload | undefined, next: WorkspacePayload): void {
      if (listeners.size === 0) return
      const changes = workspaceAssetCatalogChanges(previous, next)
      if (changes.length === 0) return
      for (const listener of listeners) listener(changes)
    },
  }
}

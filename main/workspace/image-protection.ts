// The host adds and removes images by itself, so the lists of a page can be older than the stored ones.
import type { CharacterRecord } from '@shared/characters/types'
import { assetFolderOwner, isCopyOf } from '@shared/copies/remap'
import { fileFieldsOf, filesNamedBy } from '@shared/images/file-fields'
import { isManagedImagePath, normalizeWorkspaceImagePaths as normalizeImages } from '@shared/images/references'
import type { ImageEntityType } from '@shared/images/types'
import type { PropItemRecord } from '@shared/props/types'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'

/** The images that the user removed, by `imageEntityKey`. Nothing else takes a managed image from an entity. */
export type RemovedImages = ReadonlyMap<string, readonly string[]>

export function imageEntityKey(projectId: unknown, entityType: ImageEntityType, entityId: unknown): string {
  return `${projectId}:${entityType}:${entityId}`
}

export function protectWorkspaceImageCollectionFromStaleSave(lists: {
  incoming: unknown
  persisted: unknown
  persistedEntityImages?: unknown
  explicitlyRemovedImages?: unknown
}): string[] {
  const persisted = normalizeImages(lists.persisted)
  const known = new Set([...persisted, ...normalizeImages(lists.persistedEntityImages)])
  const removed = new Set(normalizeImages(lists.explicitlyRemovedImages))
  const kept = normalizeImages(lists.incoming).filter(
    (image) => !isManagedImagePath(image) || (known.has(image) && !removed.has(image)),
  )
  return [...new Set([...kept, ...persisted.filter((image) => !removed.has(image))])]
}

interface Protection {
  projectId?: string
  removed?: readonly string[]
  onRepair?(): void
}

/** The record to write in place of one that has a stored twin. */
export type RecordProtector<T> = (incoming: T, stored: T, protection: Protection) => T

/** A picture borrowed from another project's folder gives way to the copy that a page took into the project's own. */
export function withOwnedCopies(persisted: string[], incoming: string[], projectId: string | undefined): string[] {
  const owned = incoming.filter((image) => assetFolderOwner(image) === projectId)
  return persisted.flatMap((image) => {
    const lender = assetFolderOwner(image)
    if (!projectId || !lender || lender === projectId || incoming.includes(image)) return image
    // Two pictures of one name have copies that only a mark tells apart.
    const copies = owned.filter((path) => isCopyOf(path, image))
    return copies.length > 0 ? copies : image
  })
}

function listProtector(entityImages: unknown[], { projectId, removed, onRepair }: Protection) {
  return (incomingList: unknown, persistedList: unknown): string[] => {
    const incoming = normalizeImages(incomingList)
    const persisted = withOwnedCopies(normalizeImages(persistedList), incoming, projectId)
    if (![...incoming, ...persisted].some(isManagedImagePath)) return incoming
    const result = protectWorkspaceImageCollectionFromStaleSave({
      incoming,
      persisted,
      persistedEntityImages: entityImages.flat(),
      explicitlyRemovedImages: removed,
    })
    if (result.length !== incoming.length || result.some((image, index) => image !== incoming[index])) onRepair?.()
    return result
  }
}

function protectAvatar(incoming: string, stored: string, { removed, onRepair }: Protection): string {
  if (!isManagedImagePath(stored) || isManagedImagePath(incoming) || removed?.includes(stored)) return incoming
  onRepair?.()
  return stored
}

export const protectCharacter: RecordProtector<CharacterRecord> = (incoming, stored, protection) => {
  const storedVariants = new Map(stored.appearanceVariants.map((variant) => [variant?.id, variant?.images]))
  const protect = listProtector([stored.characterImages, ...storedVariants.values()], protection)
  // Another cover may be the face of a look by now. The one before is still there, among the character's own.
  const own = new Set(normalizeImages(incoming.characterImages))
  const onlyIn = (images: unknown) => normalizeImages(images).filter((image) => !own.has(image))
  return {
    ...incoming,
    avatar: protectAvatar(trimmedText(incoming.avatar), trimmedText(stored.avatar), protection),
    characterImages: protect(incoming.characterImages, stored.characterImages),
    appearanceVariants: incoming.appearanceVariants?.map((variant) =>
      storedVariants.has(variant.id)
        ? { ...variant, images: protect(variant.images, onlyIn(storedVariants.get(variant.id))) }
        : variant,
    ),
  }
}

/** Protects every list of pictures that the cards of a type have. */
function cardProtector<T>(type: ImageEntityType): RecordProtector<T> {
  return (incoming, stored, protection) => {
    const protect = listProtector(
      filesNamedBy(type, stored).map(({ path }) => path),
      protection,
    )
    function within(held: unknown, twin: unknown, [member = '', ...rest]: string[]): UnknownRecord {
      const [own, known] = [asRecord(held)[member], asRecord(twin)[member]]
      return { ...asRecord(held), [member]: rest.length > 0 ? within(own, known, rest) : protect(own, known) }
    }
    return fileFieldsOf(type).reduce<unknown>((card, { at }) => within(card, stored, at.split('.')), incoming) as T
  }
}

export const protectSceneLocation = cardProtector<SceneLocationRecord>('scene_location')
export const protectSceneFamily = cardProtector<SceneFamilyRecord>('scene_family')
export const protectPropItem = cardProtector<PropItemRecord>('prop_item')

type StoredAssets = Pick<ProjectWorkspace, 'characters' | 'sceneLocations' | 'sceneFamilies' | 'propItems'>

/** A copy of `next` with its image lists repaired; `onChanged` is called once when any needed it. */
export function protectWorkspaceImagesFromStaleSnapshot(
  next: WorkspacePayload,
  previous: { workspaces: Record<string, StoredAssets> } | undefined,
  options: { explicitlyRemovedImagesByEntity?: RemovedImages; onChanged?(): void } = {},
): WorkspacePayload {
  if (!previous) return next
  let repairs = 0
  const onRepair = () => void repairs++

  function protectWorkspace(projectId: string, workspace: ProjectWorkspace, stored: StoredAssets): ProjectWorkspace {
    function walk<T extends { id: string }>(
      type: ImageEntityType,
      records: T[],
      twins: T[],
      protect: RecordProtector<T>,
    ) {
      const twinsById = new Map(twins.map((twin) => [twin.id, twin]))
      return records?.map((record) => {
        const twin = twinsById.get(record.id)
        const removed = options.explicitlyRemovedImagesByEntity?.get(imageEntityKey(projectId, type, record.id))
        return twin ? protect(record, twin, { projectId, removed, onRepair }) : record
      })
    }
    return {
      ...workspace,
      characters: walk('character', workspace.characters, stored.characters, protectCharacter),
      sceneLocations: walk('scene_location', workspace.sceneLocations, stored.sceneLocations, protectSceneLocation),
      sceneFamilies: walk('scene_family', workspace.sceneFamilies, stored.sceneFamilies, protectSceneFamily),
      propItems: walk('prop_item', workspace.propItems, stored.propItems, protectPropItem),
    }
  }

  const workspaces = Object.entries(next.workspaces).map(([projectId, workspace]) => {
    const stored = previous.workspaces[projectId]
    return [projectId, stored ? protectWorkspace(projectId, workspace, stored) : workspace] as const
  })
  if (repairs > 0) options.onChanged?.()
  return { ...next, workspaces: Object.fromEntries(workspaces) }
}

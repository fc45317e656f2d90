import { derivedImageOperationId, type ImageListChange, mainColumnOf } from '@main/assets/rows'
import { inTransaction } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import type { SavedSnapshot } from '@main/workspace/steps'
import type { TeamPublication } from '@shared/assets/requests'
import { requiresExplicitCanonicalChapterSync } from '@shared/cloud-sync/binding'
import { mainImagesOf } from '@shared/images/file-fields'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import { IMAGE_ENTITY_TYPES, type ImageOwner } from '@shared/images/types'
import { isOneOf, isSameValue, parseJson } from '@shared/values'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { noteImageListChange } from './publications'

/** What turns one list into the other. Nothing when they are equal. */
export function deriveWorkspaceImageOperation(
  entity: ImageOwner,
  previousImages: unknown,
  nextImages: unknown,
): ImageListChange | undefined {
  const previous = normalizeWorkspaceImagePaths(previousImages)
  const next = normalizeWorkspaceImagePaths(nextImages)
  if (isSameValue(previous, next)) return undefined
  const removedImages = previous.filter((image) => !next.includes(image))
  const hasAdded = next.some((image) => !previous.includes(image))
  const operation = removedImages.length > 0 ? (hasAdded ? 'replace' : 'remove') : hasAdded ? 'add' : 'reorder'
  const change = { ...entity, operation, images: operation === 'remove' ? [] : next, removedImages } as const
  return { ...change, operationId: derivedImageOperationId({ ...change, images: next }) }
}

/** A page's save can change a main list too, as when it puts pictures into another order. */
export function noteSavedImageLists({ db, writes, previous }: SavedSnapshot): TeamPublication | undefined {
  const changes = writes.flatMap(({ kind, table, row }) => {
    if (kind !== 'update' || !isOneOf(table.entityType, IMAGE_ENTITY_TYPES)) return []
    const entity = {
      projectId: cellText(row.project_id),
      entityType: table.entityType,
      entityId: cellText(row.id),
    }
    const written = row[mainColumnOf(entity)]
    const workspace = previous?.workspaces[entity.projectId]
    const known = workspace && mainImagesOf(workspace, entity)
    if (written === undefined || !known) return []
    return deriveWorkspaceImageOperation(entity, known, parseJson(written)) ?? []
  })
  if (changes.length === 0) return undefined
  inTransaction(db, () => {
    for (const change of changes) noteImageListChange(db, change)
  })
  const isForTeam = changes.some(({ projectId }) =>
    requiresExplicitCanonicalChapterSync(readWorkspaceCloudProjectBinding(db, projectId)),
  )
  return isForTeam ? { teamPublished: true } : undefined
}

import { isRecord, stableStringify } from '@shared/values'
import { scrubSemanticVolatileFields } from './entities'
import type { CloudReportedConflict } from './wire'

/** An open conflict, which waits for the user. */
export interface CloudWorkspaceConflict extends Omit<CloudReportedConflict, 'conflictId'> {
  /** Begins with "local-" when it was found on this machine; the cloud does not know it then. */
  id: string
  projectId: string
  createdAt: string
}

export const isLocalConflictId = (id: string): boolean => id.startsWith('local-')

const IMAGE_KEYS: Record<string, string[]> = {
  scene_location: ['sceneimages', 'colorpaletteimages', 'colorpaletteprompt'],
  character: ['characterimages', 'avatar'],
  prop_item: ['propimages'],
}

function withoutImages(payload: unknown, imageKeys: string[]): string {
  const scrubbed = scrubSemanticVolatileFields(payload)
  if (!isRecord(scrubbed)) return stableStringify(scrubbed)
  const kept = Object.entries(scrubbed).filter(([key]) => !imageKeys.includes(key.toLowerCase()))
  return stableStringify(Object.fromEntries(kept))
}

/** Whether two versions of a character, a scene or a prop differ in nothing but their pictures. */
export function workspaceImageConflictPayloadsMatchWithoutImages(
  entityType: string,
  local: unknown,
  remote: unknown,
): boolean {
  const imageKeys = IMAGE_KEYS[entityType]
  return imageKeys !== undefined && withoutImages(local, imageKeys) === withoutImages(remote, imageKeys)
}

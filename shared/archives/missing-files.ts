import { assetFolderOwner } from '@shared/copies/remap'
import { isManagedImagePath } from '@shared/images/references'
import { isRecord } from '@shared/values'

/** A JSON file brings no pictures: those of works that are not on this machine would only ever show as missing. */
export function withoutMissingFiles<T>(payload: T, projectIds: ReadonlySet<string | undefined>): T {
  function read(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(read)
    if (isRecord(value)) return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, read(member)]))
    return isManagedImagePath(value) && !projectIds.has(assetFolderOwner(String(value))) ? '' : value
  }
  return read(payload) as T
}

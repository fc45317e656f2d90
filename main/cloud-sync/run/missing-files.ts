// Files that are neither here nor in the cloud. Their records would wait for them for ever, so what the user pushes goes
// without them; the records here stay as they are.
import { hashPayload } from '@main/support/payload-hash'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { fileFieldsOf, withChangedFiles } from '@shared/images/file-fields'
import { slashedPath } from '@shared/images/references'
import { isSameValue } from '@shared/values'

/** The changes without what they say of missing files. One that says nothing of them is the same as before. */
export function clearMissingLocalWorkspaceAssetReferences(
  changes: readonly WorkspaceEntityChange[],
  missing: ReadonlySet<string>,
): WorkspaceEntityChange[] {
  const held = (path: string) => (missing.has(slashedPath(path)) ? undefined : path)
  return changes.map((change) => {
    const fields = fileFieldsOf(change.entityType).filter(({ kind }) => kind)
    const payload = withChangedFiles(change.entityType, change.payload, held, fields)
    return isSameValue(payload, change.payload) ? change : { ...change, payload, payloadHash: hashPayload(payload) }
  })
}

import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'

const MAX_CHANGES = 20
const MAX_BYTES = 750_000
const LEAST_BYTES = 64_000

/** The first changes of a list that fit into one patch. The very first is always taken, however large it is. */
export function takeWorkspacePatchBatch(
  changes: readonly WorkspaceEntityChange[],
  maxChanges = MAX_CHANGES,
  maxBytes = MAX_BYTES,
): WorkspaceEntityChange[] {
  const limit = Math.max(1, Math.floor(maxChanges))
  let room = Math.max(LEAST_BYTES, Math.floor(maxBytes))
  const end = changes.findIndex((change, index) => {
    room -= Buffer.byteLength(JSON.stringify(change))
    return index > 0 && (index >= limit || room < 0)
  })
  return changes.slice(0, end < 0 ? undefined : end)
}

export function inWorkspacePatchBatches(changes: readonly WorkspaceEntityChange[]): WorkspaceEntityChange[][] {
  const batches: WorkspaceEntityChange[][] = []
  for (let rest = changes; rest.length > 0; rest = rest.slice(batches.at(-1)!.length)) {
    batches.push(takeWorkspacePatchBatch(rest))
  }
  return batches
}

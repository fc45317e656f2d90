// The name lists that the author has edited and not confirmed. A long book's takes more than one sitting.

import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { withNameIndex } from '@shared/decomposition/registry-edits'
import { AssetRegistryEntrySchema } from '@shared/decomposition/schemas'
import type { AssetRegistry } from '@shared/decomposition/types'
import { ASSET_TOPICS, byTopic } from '@shared/decomposition/units'
import { asRecord, asText, recordList, trimmedList } from '@shared/values'

/** By job. Entries that were left alone stand as their ids: all mentions of a book would fill the storage. */
const keptNameLists = createKeptList('plotvane:edited-name-lists', ({ id, projectId, version, order, changed }) => {
  if (!useAppStore().projects.some((project) => project.id === projectId)) return undefined
  return {
    id: asText(id),
    projectId,
    version,
    order: byTopic((topic) => trimmedList(asRecord(order)[topic])),
    changed: recordList(changed).flatMap((entry) => AssetRegistryEntrySchema.safeParse(entry).data ?? []),
  }
})

/** `saved` is the list as the job has it. */
export function keepNameList(projectId: string, jobId: string, saved: AssetRegistry, edited: AssetRegistry): void {
  const untouched = new Set(ASSET_TOPICS.flatMap((topic) => saved[topic]))
  keptNameLists.keep({
    id: jobId,
    projectId,
    version: saved.version,
    order: byTopic((topic) => edited[topic].map(({ id }) => id)),
    changed: ASSET_TOPICS.flatMap((topic) => edited[topic].filter((entry) => !untouched.has(entry))),
  })
}

/** The list as the author left it, unless the job has made a new one since. */
export function withKeptEdits(jobId: string, saved: AssetRegistry): AssetRegistry {
  const kept = keptNameLists.list().find(({ id, version }) => id === jobId && version === saved.version)
  if (!kept) return saved
  const lists = byTopic((topic) => {
    const entries = new Map([...saved[topic], ...kept.changed].map((entry) => [entry.id, entry]))
    return kept.order[topic].flatMap((id) => entries.get(id) ?? [])
  })
  return withNameIndex({ ...saved, ...lists })
}

export const forgetNameList = (jobId: string): void => keptNameLists.forget(jobId)

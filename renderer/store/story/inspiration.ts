import { NEW_INSPIRATION_CONTENT } from '@shared/stand-ins/texts'
import { toIsoTimestamp, trimmedList, uniqueId } from '@shared/values'
import { MAX_INSPIRATION_TAGS } from '@shared/workspace/story-records'
import type { InspirationEntry } from '@shared/workspace/types'
import type { StoreCore } from '../core'
import { removeById, renumbered, updateById } from '../core/lists'
import { creationTimes, type FieldsOf, type UpdateOptions } from './fields'

type InspirationFields = FieldsOf<InspirationEntry>

const readTags = (tags?: string[]) => trimmedList(tags, { maxItems: MAX_INSPIRATION_TAGS })

export function createInspiration({ state, persistence, changeProject }: StoreCore) {
  const { selectedProjectId } = state

  function change(projectId: string, update: (entries: InspirationEntry[]) => InspirationEntry[]): void {
    changeProject(projectId, (held) => ({ ...held, inspirationEntries: renumbered(update(held.inspirationEntries)) }))
  }

  function createInspirationEntry(fields: InspirationFields = {}, projectId = selectedProjectId.value): void {
    change(projectId, (entries) => [
      {
        id: uniqueId('inspiration'),
        type: fields.type?.trim() || '场景火花',
        title: fields.title?.trim() || `灵感卡片 ${entries.length + 1}`,
        content: fields.content?.trim() || NEW_INSPIRATION_CONTENT,
        tags: readTags(fields.tags),
        source: fields.source === 'ai' ? 'ai' : 'manual',
        sortOrder: 0,
        ...creationTimes(fields),
      },
      ...entries,
    ])
  }

  function updateInspirationEntry(entryId: string, fields: InspirationFields, options: UpdateOptions = {}): void {
    const { projectId = selectedProjectId.value, fromForm } = options
    const update = (entry: InspirationEntry) => ({
      ...entry,
      type: fields.type?.trim() || entry.type,
      title: fields.title?.trim() || entry.title,
      content: fields.content?.trim() || entry.content,
      tags: fields.tags && (fromForm || fields.tags.length > 0) ? readTags(fields.tags) : entry.tags,
      source: fields.source ?? entry.source,
      updatedAt: toIsoTimestamp(fields.updatedAt),
    })
    change(projectId, (entries) => updateById(entries, entryId, update))
  }

  function deleteInspirationEntry(entryId: string): void {
    persistence.queueExplicitCloudDelete(selectedProjectId.value, 'inspiration_entry', entryId)
    change(selectedProjectId.value, (entries) => removeById(entries, entryId))
  }

  return { createInspirationEntry, updateInspirationEntry, deleteInspirationEntry }
}

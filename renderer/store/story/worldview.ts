import { rememberingDeletions } from '@shared/extraction/deletions'
import { rememberingFormerName } from '@shared/opening/known-material'
import { NEW_SETTING_CONTENT } from '@shared/stand-ins/texts'
import { toIsoTimestamp, uniqueId } from '@shared/values'
import type { WorldviewEntry } from '@shared/workspace/types'
import type { StoreCore } from '../core'
import { removeById, renumbered, updateById } from '../core/lists'
import { creationTimes, type FieldsOf } from './fields'

type WorldviewFields = FieldsOf<WorldviewEntry>

export function createWorldview({ state, workspaces, persistence, changeProject }: StoreCore) {
  const { selectedProjectId } = state

  function change(projectId: string, update: (entries: WorldviewEntry[]) => WorldviewEntry[]): void {
    changeProject(projectId, (held) =>
      rememberingDeletions(held, { ...held, worldviewEntries: renumbered(update(held.worldviewEntries)) }),
    )
  }

  function createWorldviewEntry(fields: WorldviewFields = {}, projectId = selectedProjectId.value): string {
    const id = uniqueId('world')
    change(projectId, (entries) => [
      {
        id,
        type: fields.type?.trim() || '地理',
        title: fields.title?.trim() || `新设定条目 ${entries.length + 1}`,
        content: fields.content?.trim() || NEW_SETTING_CONTENT,
        sortOrder: 0,
        ...creationTimes(fields),
      },
      ...entries,
    ])
    return id
  }

  function updateWorldviewEntry(entryId: string, fields: WorldviewFields, projectId = selectedProjectId.value): void {
    const update = (entry: WorldviewEntry) =>
      rememberingFormerName('worldviewEntries', entry, {
        ...entry,
        type: fields.type?.trim() || entry.type,
        title: fields.title?.trim() || entry.title,
        content: fields.content?.trim() || entry.content,
        rewrittenAt: fields.rewrittenAt ?? entry.rewrittenAt,
        updatedAt: toIsoTimestamp(fields.updatedAt),
      })
    change(projectId, (entries) => updateById(entries, entryId, update))
  }

  /** What the author has in a form, or takes from his assistant. */
  function saveWorldviewForm(id: string, fields: WorldviewFields): void {
    const entries = workspaces.getProjectWorkspace(selectedProjectId.value).worldviewEntries
    const before = entries.find((entry) => entry.id === id)?.content ?? ''
    updateWorldviewEntry(id, fields)
    state.savedPlanText.value = { id, before, isPlot: state.isPlotChange.value }
  }

  function deleteWorldviewEntry(entryId: string, projectId = selectedProjectId.value): void {
    persistence.queueExplicitCloudDelete(projectId, 'worldview_entry', entryId)
    change(projectId, (entries) => removeById(entries, entryId))
  }

  return { createWorldviewEntry, updateWorldviewEntry, saveWorldviewForm, deleteWorldviewEntry }
}

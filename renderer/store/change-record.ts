import type { AppStore } from '@renderer/store'
import { applyChange } from '@shared/changes/apply-change'
import type { Change, ContestedField, LateWriter } from '@shared/changes/types'
import { isSameValue } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'

type ChangedList =
  | 'chapters'
  | 'chapterParallelDocuments'
  | 'outlineVolumes'
  | 'outlineItems'
  | 'worldviewEntries'
  | 'characters'
  | 'organizations'
  | 'organizationMemberships'
  | 'characterRelationships'
  | 'inspirationEntries'
  | 'plotThreads'
  | 'sceneFamilies'
  | 'sceneLocations'
  | 'propItems'

type RecordOf = { [List in ChangedList]: ProjectWorkspace[List][number] }
type Writers = {
  [List in ChangedList]: (projectId: string, id: string, fields: Partial<RecordOf[List]>) => void
}

interface RecordAddress<List extends ChangedList> {
  projectId: string
  list: List
  id: string
}

function writersOf(store: AppStore): Writers {
  return {
    chapters: (projectId, id, fields) => store.updateChapter(id, fields, { projectId }),
    chapterParallelDocuments: (_, id, fields) => store.updateChapterParallelDocument(id, fields),
    outlineVolumes(projectId, id, { workflowDocuments = [], ...fields }) {
      if (Object.keys(fields).length > 0) store.updateOutlineVolume(id, fields, { projectId })
      store.updateWorkflowDocuments(id, workflowDocuments, projectId)
    },
    outlineItems: (projectId, id, fields) => store.updateOutlineItem(id, fields, { projectId }),
    worldviewEntries: (projectId, id, fields) => store.updateWorldviewEntry(id, fields, projectId),
    characters: store.updateCharacterInProject,
    organizations: (projectId, id, fields) => store.updateOrganization(id, fields, { projectId }),
    organizationMemberships: (projectId, id, fields) => store.updateOrganizationMembership(id, fields, { projectId }),
    characterRelationships: (projectId, id, fields) => store.updateCharacterRelationship(id, fields, projectId),
    inspirationEntries: (projectId, id, fields) => store.updateInspirationEntry(id, fields, { projectId }),
    plotThreads: (projectId, id, fields) => store.updatePlotThread(id, fields, projectId),
    sceneFamilies: store.updateSceneFamilyInProject,
    sceneLocations: store.updateSceneLocationInProject,
    propItems: store.updatePropItemInProject,
  }
}

/**
 * For whoever writes after waiting: puts the change on the record as it stands now. Answers the fields that somebody
 * else had changed, too, or nothing when the record is gone. A chapter's text goes through `replaceBody`, since it
 * may not be in memory.
 */
export function changeRecord<List extends ChangedList, Field extends keyof RecordOf[List]>(
  store: AppStore,
  { projectId, list, id }: RecordAddress<List>,
  change: Change<Pick<RecordOf[List], Field>>,
  options: { late: LateWriter },
): ContestedField[] | undefined {
  const lists: { [Name in ChangedList]: RecordOf[Name][] } = store.getProjectWorkspace(projectId)
  const held = lists[list].find((record) => record.id === id)
  if (!held) return undefined
  const { value, contested } = applyChange(held, change, options)
  const fields: Partial<RecordOf[List]> = {}
  for (const field in { ...held, ...value }) if (!isSameValue(value[field], held[field])) fields[field] = value[field]
  if (Object.keys(fields).length > 0) writersOf(store)[list](projectId, id, fields)
  return contested
}

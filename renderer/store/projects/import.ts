import { JSON_MODULE_COLLECTIONS } from '@shared/archives/json-envelope'
import { createWorkspaceEntityIdMap, remapWorkspaceEntityIds } from '@shared/copies/remap'
import { inferProjectKindFromImportPayload } from '@shared/projects/infer-kind'
import { normalizeProjectSummary } from '@shared/projects/normalize'
import { asRecord, trimmedText, uniqueId } from '@shared/values'
import { normalizeProjectWorkspaceData } from '@shared/workspace/normalize'
import type { ProjectLifecycle } from './lifecycle'
import { newProjectSummary } from './summary'

const IMPORTED_PROJECT_COVER = 'linear-gradient(135deg, #9be15d 0%, #00e3ae 100%)'

export function createProjectImport({ addProject }: ProjectLifecycle) {
  /** Makes a new project from the content of a JSON project file and answers its id. */
  function importProjectData(payload: unknown): string {
    const file = asRecord(payload)
    const projectKind = inferProjectKindFromImportPayload(file)
    const collections = Object.fromEntries(JSON_MODULE_COLLECTIONS.project.map((name) => [name, file[name]]))
    const workspace = normalizeProjectWorkspaceData(collections, { projectKind })
    // Ids are unique across projects: with the file's own, the import would take its original's records away.
    const newIds = createWorkspaceEntityIdMap(workspace, uniqueId)

    const fields = normalizeProjectSummary(file.project)
    const project = newProjectSummary({
      ...fields,
      id: uniqueId('project'),
      projectKind,
      title: trimmedText(fields.title) || '导入项目',
      genre: trimmedText(fields.genre) || '未分类',
      cover: fields.cover || IMPORTED_PROJECT_COVER,
      storyboardCreative: remapWorkspaceEntityIds(fields.storyboardCreative, newIds),
    })
    addProject(project, remapWorkspaceEntityIds(workspace, newIds), 'outline')
    return project.id
  }

  return { importProjectData }
}

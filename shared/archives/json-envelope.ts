// The readable JSON file of a project or of one kind of its material.
import type { ProjectRecord } from '@shared/projects/types'
import { nowIso, type UnknownRecord } from '@shared/values'
import { STORY_COLLECTIONS } from '@shared/workspace/payload'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { EXPORTING_APP } from './types'

/** What the file of each module holds. A collection stands after those that it refers to. */
export const JSON_MODULE_COLLECTIONS = {
  project: [...STORY_COLLECTIONS, 'chapterParallelDocuments'],
  characters: ['characters'],
  scenes: ['sceneFamilies', 'sceneLocations'],
  props: ['propItems'],
  outline: ['outlineVolumes', 'outlineItems'],
  inspiration: ['inspirationEntries'],
  relations: ['characters', 'organizations', 'characterRelationships', 'organizationMemberships'],
  chapters: ['outlineVolumes', 'chapters', 'chapterVersions', 'chapterParallelDocuments'],
} as const satisfies Record<string, (keyof ProjectWorkspace)[]>

export type JsonModule = keyof typeof JSON_MODULE_COLLECTIONS
/** A module that is merged into a project, and makes no new one. */
export type MaterialModule = Exclude<JsonModule, 'project'>

export const isJsonModule = (name: string): name is JsonModule => Object.hasOwn(JSON_MODULE_COLLECTIONS, name)

export interface ExportEnvelope {
  app: string
  schemaVersion: string
  moduleType: JsonModule
  compatibilityNote: string
  exportedAt: string
  data: UnknownRecord
}

export interface ImportMeta {
  schemaVersion: string
  moduleType: string
  compatibilityNote: string
  isLegacy: boolean
}

export const COMPATIBILITY_NOTE = '2.x 导出文件可直接导入当前版本；1.x 旧导出会按兼容模式解析，并默认按完整项目导入。'

/** Of a file without the envelope. */
export const LEGACY_IMPORT_META: ImportMeta = {
  schemaVersion: '1.0',
  moduleType: 'project',
  compatibilityNote: '这是旧版 1.x 导出文件，系统已按兼容模式识别为完整项目导入。',
  isLegacy: true,
}

export function buildExportEnvelope(
  moduleType: JsonModule,
  project: ProjectRecord,
  workspace: ProjectWorkspace,
): ExportEnvelope {
  const collections = JSON_MODULE_COLLECTIONS[moduleType].map((name) => [name, workspace[name]])
  return {
    app: EXPORTING_APP,
    schemaVersion: '2.1',
    moduleType,
    compatibilityNote: COMPATIBILITY_NOTE,
    exportedAt: nowIso(),
    data: { project, ...Object.fromEntries(collections) },
  }
}

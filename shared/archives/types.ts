import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { ProjectRecord } from '@shared/projects/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ProjectArchiveModule } from './modules'

/** The `app` of every file that this program writes. */
export const EXPORTING_APP = '砚舟写作'

export interface ProjectArchiveManifest {
  app: string
  archiveVersion: string
  appVersion: string
  projectId: string
  projectTitle: string
  exportedAt: string
  modules: Partial<Record<ProjectArchiveModule, { count: number }>>
}

export interface ProjectArchivePreview extends Omit<ProjectArchiveManifest, 'app'> {
  filePath: string
  /** Those that come with the modules that were asked about. */
  files: { count: number; bytes: number }
}

/** All of an archive but its files. */
export interface ArchiveRecords {
  project: ProjectRecord
  workspace: ProjectWorkspace
  knowledgeDocuments: KnowledgeDocument[]
  referenceWorks: ReferenceWork[]
}

export type ArchiveImportMode = 'new-project' | 'overwrite-project'

export interface ArchiveImportRequest {
  filePath: string
  mode?: ArchiveImportMode
  targetProjectId?: string
  modules?: ProjectArchiveModule[]
  /** For whoever may have to ask again: a project that the import has already made under this id is answered as it is. */
  newProjectId?: string
}

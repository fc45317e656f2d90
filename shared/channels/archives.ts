import type { ImportMeta } from '@shared/archives/json-envelope'
import type { ProjectArchiveModule } from '@shared/archives/modules'
import type { ArchiveImportRequest, ProjectArchivePreview } from '@shared/archives/types'
import type { UnknownRecord } from '@shared/values'
import type { HostQuestion } from '@shared/web-edition/host-question'
import { request } from './define'

type AtPath = { filePath: string }

/** All but the backup and the import of an archive ask for a file, and answer a closed dialog as a failure with `canceled`. */
export const archivesRequests = {
  exportProjectArchive: request<
    { projectId: string; projectTitle?: string; agreedTo?: string },
    AtPath,
    { question: HostQuestion }
  >('plotvane:export-project-archive', '导出项目归档失败'),
  inspectProjectArchive: request<{ modules?: ProjectArchiveModule[] }, AtPath & { preview: ProjectArchivePreview }>(
    'plotvane:inspect-project-archive',
    '无法读取项目归档包',
  ),
  importProjectArchive: request<ArchiveImportRequest, { selectedProjectId: string }>(
    'plotvane:import-project-archive',
    '导入项目归档失败',
  ),
  exportJson: request<{ data: object; title?: string; defaultPath?: string }, AtPath>(
    'plotvane:export-json',
    '导出 JSON 失败，请稍后重试',
  ),
  importJson: request<void, { payload: UnknownRecord; meta: ImportMeta | null }>(
    'plotvane:import-json',
    '导入失败，请检查项目文件格式',
  ),
  /** Before a page replaces what its author may want back. */
  backUpBeforeImport: request<void>('plotvane:back-up-before-import', '覆盖前备份数据库失败'),
}

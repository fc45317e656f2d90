import { MANIFEST_ENTRY } from '@shared/archives/entries'
import { ALL_ARCHIVE_MODULES } from '@shared/archives/modules'
import type { ProjectArchivePreview } from '@shared/archives/types'
import { asRecord, asText, finiteNumber } from '@shared/values'
import { isOwnAppName } from './app-names'
import { withArchiveFile } from './archive-file'

export async function inspectProjectArchive(filePath: string): Promise<ProjectArchivePreview> {
  const manifest = asRecord(await withArchiveFile(filePath, (archive) => archive.readJson(MANIFEST_ENTRY)))
  const [projectId, projectTitle] = [asText(manifest.projectId), asText(manifest.projectTitle)]
  if (!isOwnAppName(manifest.app) || !projectId || !projectTitle) throw new Error('这不是有效的砚舟写作项目归档包。')
  const modules = ALL_ARCHIVE_MODULES.flatMap((module) => {
    const count = finiteNumber(asRecord(asRecord(manifest.modules)[module]).count)
    return count === undefined ? [] : [[module, { count }]]
  })
  return {
    filePath,
    archiveVersion: asText(manifest.archiveVersion),
    appVersion: asText(manifest.appVersion),
    projectId,
    projectTitle,
    exportedAt: asText(manifest.exportedAt),
    modules: Object.fromEntries(modules),
  }
}

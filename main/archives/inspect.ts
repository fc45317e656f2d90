import { MANIFEST_ENTRY } from '@shared/archives/entries'
import { isInSelectedFolder } from '@shared/archives/files'
import { ALL_ARCHIVE_MODULES, expandModules, type ModuleSelection } from '@shared/archives/modules'
import type { ProjectArchivePreview } from '@shared/archives/types'
import { asRecord, asText, finiteNumber } from '@shared/values'
import { isOwnAppName } from './app-names'
import { type ArchiveFile, withArchiveFile } from './archive-file'

function countFiles({ sizes }: ArchiveFile, selected: ModuleSelection) {
  const files = [...sizes].filter(([name]) => name.startsWith('assets/') && isInSelectedFolder(name, selected))
  return { count: files.length, bytes: files.reduce((sum, [, size]) => sum + size, 0) }
}

export async function inspectProjectArchive(
  filePath: string,
  wanted?: readonly unknown[],
): Promise<ProjectArchivePreview> {
  const { manifest, files } = await withArchiveFile(filePath, async (archive) => ({
    manifest: asRecord(await archive.readJson(MANIFEST_ENTRY)),
    files: countFiles(archive, expandModules(wanted)),
  }))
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
    files,
  }
}

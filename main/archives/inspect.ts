import { MANIFEST_ENTRY } from '@shared/archives/entries'
import { isInSelectedFolder } from '@shared/archives/files'
import { ALL_ARCHIVE_MODULES, expandModules, type ModuleSelection } from '@shared/archives/modules'
import { CARD_MODULES } from '@shared/archives/removed-cards'
import type { ProjectArchivePreview } from '@shared/archives/types'
import { asRecord, asText, finiteNumber, recordList } from '@shared/values'
import { isOwnAppName } from './app-names'
import { type ArchiveFile, withArchiveFile } from './archive-file'

function countFiles({ sizes }: ArchiveFile, selected: ModuleSelection) {
  const files = [...sizes].filter(([name]) => name.startsWith('assets/') && isInSelectedFolder(name, selected))
  return { count: files.length, bytes: files.reduce((sum, [, size]) => sum + size, 0) }
}

/** A damaged entry is told by the import. */
async function readCardIds(archive: ArchiveFile): Promise<string[]> {
  const entries = await Promise.all(
    CARD_MODULES.map((module) => archive.readJson(`workspace/${module}.json`).catch(() => undefined)),
  )
  const lists = entries.flatMap((entry) => (Array.isArray(entry) ? [entry] : Object.values(asRecord(entry))))
  return lists.flatMap(recordList).flatMap(({ id }) => asText(id) || [])
}

export async function inspectProjectArchive(
  filePath: string,
  wanted?: readonly unknown[],
): Promise<ProjectArchivePreview> {
  const { manifest, files, cardIds } = await withArchiveFile(filePath, async (archive) => ({
    manifest: asRecord(await archive.readJson(MANIFEST_ENTRY)),
    files: countFiles(archive, expandModules(wanted)),
    cardIds: await readCardIds(archive),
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
    cardIds,
  }
}

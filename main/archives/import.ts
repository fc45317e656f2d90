import { assetFilePathFromRelative } from '@main/asset-files/paths'
import { referenceNovelPath } from '@main/asset-files/reference-texts'
import type { WorkspaceStore } from '@main/workspace/store'
import { readDeletedLocalProjectIds } from '@main/workspace/tombstones'
import { MANIFEST_ENTRY, PROJECT_ENTRY, RECORD_ENTRIES, recordsOf } from '@shared/archives/entries'
import { referenceTextEntry } from '@shared/archives/files'
import { NO_SUCH_TARGET, withArchive } from '@shared/archives/merge'
import { expandModules, type ModuleSelection } from '@shared/archives/modules'
import { type RemappedArchive, remapArchiveContent } from '@shared/archives/remap'
import { describeRemoved } from '@shared/archives/removed-records'
import type { ArchiveImportMode, ArchiveRecords } from '@shared/archives/types'
import { assetFolderOwner } from '@shared/copies/remap'
import { asRecord, trimmedText, uniqueBy, uniqueId } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import { isOwnAppName } from './app-names'
import { type ArchiveFile, withArchiveFile } from './archive-file'
import { type Delivery, importFiles } from './staging'

type Workspace = Pick<
  WorkspaceStore,
  | 'dataDirectory'
  | 'ensureWorkspaceDb'
  | 'getLatestWorkspaceSnapshot'
  | 'inTurn'
  | 'readProject'
  | 'referenceTexts'
  | 'rewriteWorkspace'
  | 'steps'
>

interface ArchiveImport {
  filePath: string
  mode: ArchiveImportMode
  targetProjectId: string
  modules?: readonly unknown[]
  newProjectId?: string
}

async function readRecords(archive: ArchiveFile): Promise<ArchiveRecords> {
  const manifest = asRecord(await archive.readJson(MANIFEST_ENTRY))
  if (!isOwnAppName(manifest.app) || !archive.sizes.has(PROJECT_ENTRY)) {
    throw new Error('归档包缺少 manifest.json 或 project.json。')
  }
  const entries = new Map<string, unknown>()
  for (const name of RECORD_ENTRIES) entries.set(name, await archive.readJson(name))
  return recordsOf(entries)
}

async function readTarget(workspace: Workspace, requestedId: string) {
  await workspace.ensureWorkspaceDb()
  const library = requestedId ? undefined : workspace.getLatestWorkspaceSnapshot()
  const projectId = requestedId || trimmedText(library?.selectedProjectId) || library?.projects[0]?.id
  if (!projectId) throw new Error('没有可覆盖的目标项目。')
  const target = await workspace.readProject(projectId, { bodies: true, documents: true, versions: true })
  if (!target) throw new Error(NO_SUCH_TARGET)
  return target
}

/** Outside the target's own folder, no file is ever replaced. */
function planDeliveries(
  { dataDirectory, referenceTexts }: Workspace,
  archive: ArchiveFile,
  content: RemappedArchive,
  selected: ModuleSelection,
) {
  const deliveries: Delivery[] = []
  for (const { id } of selected.has('referenceNovelAssets') ? content.referenceWorks : []) {
    const entry = referenceTextEntry(id)
    if (!archive.sizes.has(entry)) continue
    referenceTexts.expectRecord(id)
    deliveries.push({ entry, destination: referenceNovelPath(dataDirectory, id), replaces: false })
  }
  for (const entry of archive.sizes.keys()) {
    const path = content.placeOf(entry)
    if (!path) continue
    const replaces = assetFolderOwner(path) === content.project.id
    deliveries.push({ entry, destination: assetFilePathFromRelative(dataDirectory, path), replaces })
  }
  return uniqueBy(deliveries, ({ destination }) => destination)
}

async function hasMade(workspace: Workspace, projectId: string): Promise<boolean> {
  if (await workspace.readProject(projectId)) return true
  if (await workspace.inTurn((db) => readDeletedLocalProjectIds(db).has(projectId)))
    throw new Error('这次导入的作品已被删除，请重新导入。')
  return false
}

interface Services {
  workspace: Workspace
  backUp(): Promise<void>
  /** Whether the author agrees that the target loses these. */
  acceptRemovals(projectTitle: string, removed: readonly string[]): Promise<boolean>
}

/**
 * Answers the id of the project that received it, or nothing when the author has thought better of it. Whatever was
 * saved while it unpacked stays.
 */
export async function importProjectArchive(
  { workspace, backUp, acceptRemovals }: Services,
  request: ArchiveImport,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { dataDirectory } = workspace
  const { filePath, mode, newProjectId } = request
  if (newProjectId && (await hasMade(workspace, newProjectId))) return newProjectId
  const selected = expandModules(request.modules)
  return withArchiveFile(filePath, async (archive) => {
    const records = await readRecords(archive)
    const held = mode === 'overwrite-project' ? await readTarget(workspace, request.targetProjectId) : undefined
    const projectId = held?.project.id ?? newProjectId ?? uniqueId('project')
    const content = remapArchiveContent(records, projectId, selected, held)
    const removed = held ? describeRemoved(held, content, selected) : []
    if (held && removed.length > 0 && !(await acceptRemovals(held.project.title, removed))) return undefined
    const deliveries = planDeliveries(workspace, archive, content, selected)
    const place = { dataDirectory, newProjectId: held ? undefined : projectId }
    let kept = new Set<string>()
    await importFiles(place, { archive, deliveries, signal }, async (onWritten) => {
      // Only now, so that the backup holds what was saved during the unpacking.
      if (held) await backUp()
      const write = (library: WorkspacePayload) => {
        const next = withArchive(library, content, mode, selected, held?.workspace)
        kept = new Set(next.workspaces[projectId]?.chapters.map(({ id }) => id))
        return next
      }
      await workspace.rewriteWorkspace(write, { bodiesOf: [projectId], onWritten })
    })
    if (held && selected.has('chapters')) {
      const goneIds = held.workspace.chapters.map(({ id }) => id).filter((id) => !kept.has(id))
      await workspace.steps.afterOverwrite(projectId, goneIds)
    }
    return projectId
  })
}

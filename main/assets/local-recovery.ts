// Lists again the pictures that lie in an entity's folder though no list of the project names them.
import { lstat, readdir, readFile } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { AssetFiles } from '@main/asset-files/files'
import { ASSETS_DIR_NAME, sanitizeSegment } from '@main/asset-files/paths'
import {
  assertWorkspaceImageInventoryPreservesSources,
  buildWorkspaceImageInventory,
} from '@main/image-inventory/inventory'
import { recordWorkspaceImageInventory } from '@main/image-inventory/record'
import { createFileDigests, sha256Of } from '@main/support/file-digests'
import { assetMimeFromExtension, sniffGeneratedImageMime } from '@main/support/media-types'
import { inTransaction, runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { ASSET_KIND_LIST, type AssetKind, type AssetRecord } from '@shared/assets/kinds'
import { workspaceEntityImagePaths } from '@shared/images/payload-images'
import { asRecord, groupBy, trimmedText } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { AssetContext } from './context'
import { entityOf } from './image-lists'
import type { AssetTarget } from './image-sets'
import { PALETTE_COLUMN, readImageList, readRemovedImages, writeEntityColumns } from './rows'

const IMAGE_EXTENSION_PATTERN = /\.(?:png|jpe?g|webp|gif)$/i

interface FoundImage extends AssetTarget {
  path: string
}

const isSafeSegment = (name: string) => sanitizeSegment(name, '') === name

const isScenePaletteImagePath = (path: string) => /^scene-palette-\d+\.\w+$/.test(basename(path))

/** Nothing for a link, and for bytes that are not what the name says. */
async function hashOfValidImage(assets: AssetFiles, path: string): Promise<string | undefined> {
  try {
    const file = assets.assetFilePathFromRelative(path)
    if (!(await lstat(file)).isFile()) return undefined
    const bytes = await readFile(file)
    return sniffGeneratedImageMime(bytes) === assetMimeFromExtension(extname(path)) ? sha256Of(bytes) : undefined
  } catch {
    return undefined
  }
}

/** The files right inside the entity folders of a kind; a character's voices lie deeper. */
async function listManagedImageFiles(assets: AssetFiles, projectId: string, kind: AssetKind): Promise<FoundImage[]> {
  const entriesOf = async (folder: string) => {
    const entries = await readdir(assets.assetFilePathFromRelative(folder), { withFileTypes: true }).catch(() => [])
    return entries.filter(({ name }) => isSafeSegment(name))
  }
  const root = `${ASSETS_DIR_NAME}/projects/${projectId}/${kind.folder}`
  const found: FoundImage[] = []
  for (const { name: entityId } of (await entriesOf(root)).filter((entry) => entry.isDirectory())) {
    const files = (await entriesOf(`${root}/${entityId}`)).filter(({ name }) => IMAGE_EXTENSION_PATTERN.test(name))
    found.push(...files.map(({ name }) => ({ kind, projectId, entityId, path: `${root}/${entityId}/${name}` })))
  }
  return found.sort((a, b) => a.path.localeCompare(b.path))
}

function protectedImagePaths({ team }: AssetContext, db: SqliteDatabase, projectId: string): Set<string> {
  return new Set([...readRemovedImages(db, projectId), ...team.readDeletedPaths(db, projectId)])
}

async function findUnlistedImages(context: AssetContext, projectId: string, project: ProjectWorkspace) {
  const { assets, team, workspace } = context
  const db = await workspace.ensureWorkspaceDb()
  const recordsOf = (kind: AssetKind): AssetRecord[] => project[kind.collection]
  const imagesOf = (kind: AssetKind, record: AssetRecord) => workspaceEntityImagePaths(kind.entityType, record)
  const listed = new Set(ASSET_KIND_LIST.flatMap((kind) => recordsOf(kind).flatMap((record) => imagesOf(kind, record))))
  const deleted = protectedImagePaths(context, db, projectId)
  const found: FoundImage[] = []

  for (const kind of ASSET_KIND_LIST) {
    const ownerOf = ({ entityId }: FoundImage) =>
      kind.kind === 'scene' ? team.resolveCanonicalSceneIdentityId(db, projectId, entityId) : entityId
    const unlisted = (await listManagedImageFiles(assets, projectId, kind)).filter(({ path }) => !listed.has(path))
    for (const [entityId, files] of groupBy(unlisted, ownerOf)) {
      const record = recordsOf(kind).find(({ id }) => id === entityId)
      const candidates = files.filter(({ path }) => !deleted.has(path))
      if (!record || !candidates.length) continue
      // A picture that was saved twice left a second file, which must not stand in for a deleted first.
      const settled = [...imagesOf(kind, record), ...files.map(({ path }) => path).filter((path) => deleted.has(path))]
      const contents = new Set<string | undefined>()
      for (const path of settled) contents.add(await hashOfValidImage(assets, path))
      for (const file of candidates) {
        const hash = await hashOfValidImage(assets, file.path)
        if (hash && !contents.has(hash)) found.push({ ...file, entityId })
        contents.add(hash)
      }
    }
  }
  return found
}

/** The scan took its time, so rows and deletions are read anew, in one step with the writing. */
function appendRecoveredPaths(context: AssetContext, db: SqliteDatabase, projectId: string, found: FoundImage[]) {
  return inTransaction(db, () => {
    const deleted = protectedImagePaths(context, db, projectId)
    return found.flatMap((image) => {
      const { kind, entityId, path } = image
      const column = kind.kind === 'scene' && isScenePaletteImagePath(path) ? PALETTE_COLUMN : kind.column
      const images = readImageList(db, entityOf(image), column)
      if (deleted.has(path) || images.includes(path)) return []
      if (writeEntityColumns(db, entityOf(image), { [column]: [...images, path] })) return [path]
      throw new Error(`找回${kind.label}图片时未找到本机实体：${entityId}`)
    })
  })
}

export function registerLocalRecovery(context: AssetContext): void {
  const { channels, workspace, team, readProject } = context
  const digestOf = createFileDigests()
  channels.handle('recoverLocalWorkspaceImages', async (request) => {
    const projectId = trimmedText(asRecord(request).projectId)
    if (!projectId) throw new Error('缺少本地项目 ID')
    if (team.isTeamProject(projectId)) return { success: true, projectId, skipped: true, recoveredPaths: [] }
    await workspace.writeHeldChanges()
    const project = await readProject(projectId)
    if (!project) throw new Error('未找到本地项目工作区')

    const db = await workspace.ensureWorkspaceDb()
    const runId = `image-recovery:${projectId}:${Date.now()}`
    const takeInventory = () =>
      buildWorkspaceImageInventory({ db, dataDir: workspace.dataDirectory, projectIds: [projectId], digestOf })
    const before = await takeInventory()
    recordWorkspaceImageInventory(db, before, runId)
    const found = isSafeSegment(projectId) ? await findUnlistedImages(context, projectId, project) : []
    const recoveredPaths = await runWithSqliteBusyRetry(() => appendRecoveredPaths(context, db, projectId, found))
    const after = await takeInventory()
    assertWorkspaceImageInventoryPreservesSources(before, after)
    recordWorkspaceImageInventory(db, after, `${runId}:after`)
    if (recoveredPaths.length) await workspace.announceLatestSnapshot()
    return { success: true, projectId, recoveredPaths, workspace: await readProject(projectId) }
  })
}

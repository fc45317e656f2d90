import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { copyFile, cp, mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { UNFINISHED_COPIES } from '@main/backups/regenerable'
import { syncDirectory } from '@main/support/atomic-file'
import { hashFile } from '@main/support/file-digests'
import { ENTITY_FOLDERS, isFolderName, type RenamedAssets, withContentMark } from '@shared/copies/remap'
import { slashedPath } from '@shared/images/references'
import { statIfPresent, validateCleanupPaths } from './cleanup-paths'
import { type ProjectPlace, projectAssetDirectory, projectSkillsDirectory, userDataRoot } from './places'

const INVALID_SOURCE = '源作品资源目录无效'
const INVALID_IDS = '复制作品的资源标识无效'

export interface AssetCopy extends ProjectPlace {
  fromProjectId: string
  /** Old and new ids: whose folders get another name. */
  entityIds?: readonly (readonly [string, string])[]
  /** The files join those that the target has. Else its folder must be new. */
  joins?: boolean
}

/** Whole or not at all: no later try would overwrite half a file, and the original may be deleted next. */
async function copyWholeFile(source: string, target: string): Promise<void> {
  const temporary = join(dirname(target), `${randomUUID()}.tmp`)
  try {
    await copyFile(source, temporary, constants.COPYFILE_FICLONE)
    // A read-only file cannot be opened for the flush; it is copied all the same.
    const file = await open(temporary, 'r+').catch(() => undefined)
    await file?.sync().finally(() => file.close())
    await rename(temporary, target)
  } finally {
    await rm(temporary, { force: true })
  }
}

/** Never over another file: one that has the name already is a different picture. Answers where the bytes lie. */
async function placeFile(source: string, wanted: string): Promise<string> {
  let target = wanted
  const occupant = statIfPresent(wanted)
  if (occupant) {
    const sha256 = await hashFile(source)
    if (occupant.isFile() && sha256 === (await hashFile(wanted))) return wanted
    target = join(dirname(wanted), withContentMark(basename(wanted), sha256))
  }
  if (!statIfPresent(target)) await copyWholeFile(source, target)
  return target
}

/** Answers the files that got another name. `folders` says where one goes that does not keep its own. */
async function copyMissingFiles(
  root: string,
  source: string,
  target: string,
  folders: ReadonlyMap<string, string>,
): Promise<[string, string][]> {
  const renamed: [string, string][] = []
  validateCleanupPaths(root, [target])
  await mkdir(target, { recursive: true })
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(target, entry.name)]
    if (entry.isDirectory()) renamed.push(...(await copyMissingFiles(root, from, folders.get(from) ?? to, folders)))
    // A copied link would leave the copy depending on what it points to.
    else if (!entry.isFile()) throw new Error(INVALID_SOURCE)
    else if (!entry.name.endsWith('.tmp')) {
      const placed = await placeFile(from, to)
      if (placed !== to) renamed.push([from, placed])
    }
  }
  await syncDirectory(target)
  return renamed
}

/** `renamed` are files with the places of their copies. */
function answerOf(dataDir: string, renamed: readonly [string, string][]): { copied: boolean; renamed?: RenamedAssets } {
  const stored = (file: string) => slashedPath(relative(dataDir, file))
  const paths: RenamedAssets = renamed.map(([from, to]) => [stored(from), stored(to)])
  return { copied: true, ...(paths.length > 0 && { renamed: paths }) }
}

/** `destination` is where the files go for now, if not to the project's own folder. */
async function copyAssetFolder(
  { dataDir, fromProjectId, projectId, entityIds = [], joins }: AssetCopy,
  destination: string,
): Promise<ReturnType<typeof answerOf>> {
  const root = userDataRoot(dataDir)
  const source = projectAssetDirectory(dataDir, fromProjectId)
  const target = projectAssetDirectory(dataDir, projectId)
  validateCleanupPaths(root, [source, target])
  if (!statIfPresent(source)) return { copied: false }

  if (!joins && statIfPresent(target)) throw new Error('目标作品已有资源目录')
  if (!entityIds.every(([, id]) => isFolderName(id))) throw new Error(INVALID_IDS)
  const folders = ENTITY_FOLDERS.flatMap((kind) =>
    entityIds.map(([oldId, id]) => [join(source, kind, oldId), join(destination, kind, id)] as const),
  )
  const files = await copyMissingFiles(root, source, destination, new Map(folders))
  return answerOf(
    dataDir,
    files.map(([from, to]) => [from, join(target, relative(destination, to))]),
  )
}

/** Within a project, from one character to another. */
async function copyVoices({ dataDir, projectId, entityIds = [] }: AssetCopy) {
  const root = userDataRoot(dataDir)
  if (!entityIds.flat().every(isFolderName)) throw new Error(INVALID_IDS)
  const files: [string, string][] = []
  for (const [fromId, id] of entityIds) {
    const folderOf = (characterId: string) =>
      join(projectAssetDirectory(dataDir, projectId), 'characters', characterId, 'voices')
    const source = folderOf(fromId)
    validateCleanupPaths(root, [source])
    if (statIfPresent(source)) files.push(...(await copyMissingFiles(root, source, folderOf(id), new Map())))
  }
  return answerOf(dataDir, files)
}

/** Without links: the copy would depend on what they point to. */
async function copySkills({ dataDir, fromProjectId, projectId }: AssetCopy, destination: string): Promise<void> {
  const source = projectSkillsDirectory(dataDir, fromProjectId)
  if (!statIfPresent(source)?.isDirectory() || statIfPresent(projectSkillsDirectory(dataDir, projectId))) return
  await cp(source, destination, { recursive: true, filter: (path) => !statIfPresent(path)?.isSymbolicLink() })
}

/** Beside the folder that it will be, so that a rename is enough. */
const unfinished = (folder: string) => join(dirname(folder), UNFINISHED_COPIES, basename(folder))

/** Also after a hard end. No page has been told of these copies, so nobody has worked in them. */
export async function removeUnfinishedCopies(dataDir: string): Promise<void> {
  for (const folderOf of [projectAssetDirectory, projectSkillsDirectory])
    await rm(folderOf(dataDir, UNFINISHED_COPIES), { recursive: true, force: true, maxRetries: 3 })
}

/**
 * `copied` is false when the source has no assets. A new project gets the author's own skills too, and its folders appear
 * whole. One copy at a time.
 */
export async function copyProjectLocalAssets(copy: AssetCopy): ReturnType<typeof copyAssetFolder> {
  const { dataDir, fromProjectId, projectId, joins } = copy
  if (!isFolderName(fromProjectId) || !isFolderName(projectId)) throw new Error('复制作品的项目 ID 无效')
  if (fromProjectId === projectId && joins) return copyVoices(copy)
  if (fromProjectId === projectId) throw new Error('复制作品必须使用新的项目 ID')
  const assets = projectAssetDirectory(dataDir, projectId)
  if (joins) return copyAssetFolder(copy, assets)
  const skills = projectSkillsDirectory(dataDir, projectId)
  try {
    const answer = await copyAssetFolder(copy, unfinished(assets))
    await copySkills(copy, unfinished(skills))
    for (const folder of [skills, assets]) {
      if (!statIfPresent(unfinished(folder))) continue
      await rename(unfinished(folder), folder)
      await syncDirectory(dirname(folder))
    }
    return answer
  } finally {
    await removeUnfinishedCopies(dataDir)
  }
}

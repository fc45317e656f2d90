// Brings a medium of a team's library onto this machine when it is first needed.
import { readFile } from 'node:fs/promises'
import { singleFlightPerKey } from '@main/cloud/session/single-flight'
import { writeFileAtomic } from '@main/support/atomic-file'
import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { LocalMedium } from '@shared/channels/asset-library'
import { errorMessage, finiteNumber, nowIso } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { normalizeWorkspaceAssetMime, workspaceAssetMimeForBytes } from '../files/mime'
import { dataFilePathFromRelative } from '../files/paths'
import { isCloudWorkspaceAssetNotFoundError } from '../files/reuse'
import { readCloudAssetLibraryMediaBytesByIdentity } from './read-media'
import {
  type CloudAssetMediaCacheEntry,
  type CloudAssetMedium,
  correctMediumMime,
  readCloudAssetMediaCache,
  readCloudAssetMedium,
  upsertCloudAssetMediaCache,
} from './tables'

interface MediumRequest {
  localProjectId: string
  cloudProjectId: string
  cloudNodeId: string
  cloudMediaId: string
  /** When the library itself has none. */
  expectedSha256: string
  revision: number
}

const OBJECT_LOST = '团队资产媒体对象不存在，已暂停重复下载；请重新上传后重试'
const LOST = /对象不存在|asset not found|媒体不存在|已暂停重复下载/i

const fileNamePart = (id: string) => id.replace(/[^\w.-]/g, '-')

export function cloudMediaExtension(mime: string): string {
  const type = mime.toLowerCase()
  if (type.includes('png')) return '.png'
  if (type.includes('jpeg') || type.includes('jpg')) return '.jpg'
  if (type.includes('webp')) return '.webp'
  return type.includes('gif') ? '.gif' : '.bin'
}

export function createMediaMaterializer({ workspace, cloud }: Pick<CloudSyncContext, 'workspace' | 'cloud'>) {
  const fileOf = (localPath: string) => dataFilePathFromRelative(workspace.dataDirectory, localPath)

  function keepMime(db: SqliteDatabase, medium: CloudAssetMedium, mime: string): void {
    if (mime !== normalizeWorkspaceAssetMime(medium.mime)) correctMediumMime(db, medium, mime)
  }

  /** Whether the copy of an earlier run is still what it should be. */
  async function isIntact(
    db: SqliteDatabase,
    medium: CloudAssetMedium,
    { localPath, sha256 }: CloudAssetMediaCacheEntry,
  ) {
    try {
      const bytes = await readFile(fileOf(localPath))
      if (sha256Of(bytes) !== sha256) return false
      keepMime(db, medium, workspaceAssetMimeForBytes(bytes, localPath, medium.mime))
      return true
    } catch {
      return false
    }
  }

  async function materializeCloudAssetLibraryMediaOnce(request: MediumRequest): Promise<LocalMedium> {
    const { localProjectId, cloudProjectId, cloudNodeId, cloudMediaId } = request
    if (!localProjectId || !cloudProjectId || !cloudMediaId) throw new Error('云资产媒体引用不完整')
    const db = await workspace.ensureWorkspaceDb()
    const findMedium = () => readCloudAssetMedium(db, localProjectId, cloudMediaId)
    const medium = findMedium()
    if (medium?.assetNodeId !== cloudNodeId) throw new Error('团队资产媒体不存在或已删除')
    const sha256 = (medium.sha256.trim() || request.expectedSha256.trim()).toLowerCase()
    if (!/^[0-9a-f]{64}$/.test(sha256)) throw new Error('团队资产媒体缺少有效哈希')
    const revision = medium.revision > 0 ? medium.revision : Math.max(0, finiteNumber(request.revision) ?? 0)

    const known = readCloudAssetMediaCache(db, localProjectId, cloudMediaId)
    const isOfSameContent = known?.sha256 === sha256
    const hasFailed = known?.state === 'stale' || known?.state === 'unavailable'
    if (isOfSameContent && hasFailed && LOST.test(known.lastError)) throw new Error(known.lastError)
    const identity = { projectId: localProjectId, cloudProjectId, cloudMediaId, sha256, revision }
    const note = (state: CloudAssetMediaCacheEntry['state'], localPath: string, lastError = '') => {
      // The project may have been deleted while the cloud was asked.
      if (findMedium())
        upsertCloudAssetMediaCache(db, { ...identity, state, localPath, lastError, updatedAt: nowIso() })
    }
    if (isOfSameContent && known.state === 'ready' && (await isIntact(db, medium, known))) {
      const { localPath } = known
      if (known.revision !== revision) note('ready', localPath)
      return { localPath, sha256, revision, state: 'ready', cacheHit: true }
    }

    const folder = `assets/projects/${fileNamePart(localProjectId)}/cloud-library`
    const pathFor = (mime: string) =>
      `${folder}/${fileNamePart(cloudMediaId)}-${sha256.slice(0, 16)}${cloudMediaExtension(mime)}`
    const fallbackPath = pathFor(medium.mime)
    note('downloading', fallbackPath)
    try {
      const { url, sourceLocalPath, storageKey } = medium
      const bytes = await readCloudAssetLibraryMediaBytesByIdentity(cloud, { url, cloudProjectId, cloudMediaId })
      if (sha256Of(bytes) !== sha256) throw new Error('团队资产媒体哈希校验失败')
      const mime = workspaceAssetMimeForBytes(bytes, sourceLocalPath || storageKey || fallbackPath, medium.mime)
      const localPath = pathFor(mime)
      if (!findMedium()) throw new Error('团队资产媒体不存在或已删除')
      await writeFileAtomic(fileOf(localPath), bytes)
      keepMime(db, medium, mime)
      note('ready', localPath)
      return { localPath, sha256, revision, state: 'ready', cacheHit: false }
    } catch (error) {
      const reason = isCloudWorkspaceAssetNotFoundError(error) ? OBJECT_LOST : errorMessage(error)
      if (known) note('stale', known.localPath, reason)
      else note('unavailable', fallbackPath, reason)
      throw error
    }
  }

  return {
    /** One download at a time of each medium, whoever asks for it. */
    materializeCloudAssetLibraryMedia: singleFlightPerKey(
      ({ localProjectId, cloudMediaId }: MediumRequest) => `${localProjectId}\0${cloudMediaId}`,
      materializeCloudAssetLibraryMediaOnce,
    ),
  }
}

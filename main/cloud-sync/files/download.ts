// Brings files from the cloud that are not here, such as the pictures that a teammate has added.
import { stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { WORKSPACE_SYNC_PATH } from '@main/cloud/transport/routing'
import { writePrivateFile } from '@main/support/atomic-file'
import { contentTypeOf, readLimitedBody } from '@main/support/download'
import type { DigestOfFile } from '@main/support/file-digests'
import { sha256Of } from '@main/support/file-digests'
import { logWarning } from '@main/support/log-error'
import { unlessMissing } from '@main/support/missing'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { selectRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { assertAllowedCloudAssetLocalPath, workOfReferenceOriginal } from '@shared/cloud-sync/asset-paths'
import type { AssetDownloadAnswer, ResolveAssetsAnswer } from '@shared/cloud-sync/wire'
import { assetFolderOwner } from '@shared/copies/remap'
import { asList, asRecord, asText, errorMessage, finiteNumber, nowIso, trimmedList, trimmedText } from '@shared/values'
import { CloudWorkspaceHttpError, readCloudErrorDetails, readCloudJson } from '../answers'
import type { CloudSyncContext } from '../context'
import { applyRemoteWorkspaceImageDeletionDeltas } from '../deleted-images/journal'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import {
  detectWorkspaceAssetMimeFromFile,
  mimeFromPath,
  workspaceAssetMimeForBytes,
  workspaceAssetMimesCompatible,
} from './mime'
import { dataFilePathFromRelative, folderOwnerOnDisk } from './paths'
import {
  readCloudAssetRecordByPath,
  readOlderContents,
  repairWorkspaceCloudAssetMime,
  upsertCloudAssetRecord,
  type WorkspaceCloudAssetRecord,
} from './records'
import {
  clearCloudAssetRecoveryFailure,
  readCloudAssetRecoveryBlock,
  recordCloudAssetRecoveryFailure,
} from './recovery-blocks'
import { isCloudWorkspaceAssetNotFoundError } from './reuse'
import type { AssetUploads } from './upload'

/**
 * 52,428,800 bytes. It limits a file sent directly as well as one fetched from a signed address.
 */
const TOO_LARGE = { maxBytes: 50 * 1024 * 1024, tooLargeMessage: '云端资源超过 50 MB 下载上限' }
/**
 * In lower case and with the dot, as they are compared with the lowered result of extname:
 * 'Cover.PNG' gives '.png'.
 */
const RESOLVABLE = ['.avif', '.gif', '.jpg', '.jpeg', '.png', '.webp']
const OBJECT_LOST = '云端资源对象不存在，本机也没有可恢复原图；已暂停重复下载，请恢复原图后重试'

interface SignedAssetUrl {
  url: string
  mimeType: string
  expiresAt: string
  sha256: string
}

interface FreshFile {
  filePath: string
  /** Just now. */
  downloaded: boolean
}

/**
 * All functions here share the map of running downloads, so the promise of one download per file
 * holds only within one instance. `uploads` serves just the recovery of a file that the cloud has
 * lost.
 */
export function createAssetDownloads(
  { cloud, workspace }: Pick<CloudSyncContext, 'cloud' | 'workspace'>,
  uploads: Pick<AssetUploads, 'uploadWorkspaceCloudAssetCandidate'>,
  digestOf: DigestOfFile,
) {
  // By file path. An entry lives until its download has succeeded or failed.
  const downloads = new Map<string, Promise<FreshFile>>()

  // Used both for the bytes and for the address alone. As it asks for a signed address, the answer
  // may be JSON even where a file is wanted.
  const requestAsset = (assetId: string) =>
    cloud.duskmereCloudFetch(`${WORKSPACE_SYNC_PATH}assets/${encodeURIComponent(assetId)}/download?signedUrl=1`)

  // Returns the error instead of throwing it. Status and code stay on it, so that callers can tell
  // a lost object from other failures.
  async function failed(text: string, response: Response): Promise<CloudWorkspaceHttpError> {
    const { message, code } = await readCloudErrorDetails(response)
    return new CloudWorkspaceHttpError(`${text}：${message}`, { status: response.status, code })
  }

  /** Asks a team's cloud what stands under the path of a picture, and records it. */
  async function resolveCloudWorkspaceAssetByLocalPath(
    db: SqliteDatabase,
    localPath: string,
  ): Promise<WorkspaceCloudAssetRecord | undefined> {
    const projectId = assetFolderOwner(localPath)
    // Only pictures in the folder of a project can be asked for by path. Anything else ends here
    // without a request.
    if (!projectId || !RESOLVABLE.includes(extname(localPath).toLowerCase())) return undefined
    const binding = readWorkspaceCloudProjectBinding(db, projectId)
    if (binding?.ownerType !== 'team') return undefined
    const response = await cloud.duskmereCloudFetch(
      `${WORKSPACE_SYNC_PATH}projects/${encodeURIComponent(binding.cloudProjectId)}/assets/resolve`,
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ localPaths: [localPath] }),
      },
    )
    const answer: Partial<ResolveAssetsAnswer> = await readCloudJson(response, '解析团队云图片资源失败')
    // Only an entry with exactly the path that was asked for counts.
    const asset = asList(answer.assets)
      .map(asRecord)
      .find((entry) => entry.localPath === localPath)
    if (!asset) return undefined
    const text = (name: string) => trimmedText(asset[name])
    const [status, assetId, targetId] = [text('status'), text('assetId'), text('targetId')]
    // The deletion is applied here in one transaction, and nothing is returned, so that the caller
    // does not fetch a picture that has been removed.
    if (status === 'deleted' || status === 'purged') {
      const target = { targetType: text('targetType'), targetId, imageCollections: trimmedList(asset.imageCollections) }
      const deletion = { operationId: text('operationId'), assetId, localPath, ...target, status }
      inTransaction(db, () => applyRemoteWorkspaceImageDeletionDeltas(db, projectId, [deletion]))
      return undefined
    }
    // Size, type and time have fallbacks. A size of 0 stands for unknown, and downloadRecord then
    // skips the comparison of lengths.
    const record = {
      id: text('id'),
      // The cloud may know the project under the id of another machine.
      projectId,
      kind: text('kind'),
      localPath,
      entityId: text('entityId'),
      assetId,
      objectKey: text('objectKey'),
      sha256: text('sha256'),
      size: finiteNumber(asset.size) ?? 0,
      mime: text('mime') || mimeFromPath(localPath),
      updatedAt: text('updatedAt') || nowIso(),
    }
    const { id, kind, objectKey, sha256 } = record
    // Without these five values the entry is not recorded at all, since a later download would
    // rely on them.
    if (status !== 'active' || ![id, kind, assetId, objectKey, sha256].every(Boolean)) return undefined
    inTransaction(db, () => upsertCloudAssetRecord(db, record))
    return record
  }

  // The answer can take four forms: the file itself, base64 within JSON, plain text within JSON,
  // or an address to fetch it from. They are tried in this order.
  async function readCloudAssetBytes(assetId: string): Promise<Buffer> {
    const response = await requestAsset(assetId)
    if (!response.ok) throw await failed('下载云端资源失败', response)
    if (!contentTypeOf(response).includes('json')) return readLimitedBody(response, TOO_LARGE)
    const answer = asRecord(await response.json())
    // Takes what follows the first comma: 'data:image/png;base64,AAAA' gives 'AAAA'. The s flag
    // lets the data run over several lines. If there is no such URL, the base64 member is used.
    const inline = /^data:[^,]*,(.+)$/s.exec(asText(answer.dataUrl))?.[1] ?? asText(answer.base64)
    if (inline) return Buffer.from(inline, 'base64')
    if (asText(answer.content)) return Buffer.from(asText(answer.content))
    const url = asText(answer.signedUrl) || asText(answer.downloadUrl)
    if (!url) throw new Error('云端资源响应为空')
    const file = await cloud.duskmereFetchSignedUrl(url, {})
    if (file.ok) return readLimitedBody(file, TOO_LARGE)
    // The body will not be read, and cancelling it frees the connection.
    await file.body?.cancel()
    throw new Error(`下载 COS 资源失败：${file.status} ${file.statusText}`)
  }

  /** A project can list a file of another one, but only that one's cloud may change it. */
  function isOfAnotherWork(db: SqliteDatabase, { projectId, localPath }: WorkspaceCloudAssetRecord): boolean {
    // The owner has to be a project in this database. A folder whose project is not here does not
    // protect its files.
    const owner = folderOwnerOnDisk(workspace.dataDirectory, localPath)
    return !!owner && owner !== projectId && selectRow(db, TABLES.projects, { id: owner }) !== undefined
  }

  /** An older content of the path, or none at all. Any other file is somebody's work that has not been sent yet. */
  async function isOutdated(db: SqliteDatabase, filePath: string, record: WorkspaceCloudAssetRecord): Promise<boolean> {
    // A missing file, an empty one and a folder under that name all count as outdated. The checks
    // go from cheap to costly, and the hash of the whole file comes last.
    const status = await unlessMissing(stat(filePath))
    if (!status?.isFile() || status.size === 0) return true
    const { localPath, mime } = record
    if (isOfAnotherWork(db, record)) return false
    const actual = await detectWorkspaceAssetMimeFromFile(filePath, localPath)
    // Content that does not fit the recorded type cannot be the cloud's file, so it may be
    // replaced.
    if (!workspaceAssetMimesCompatible(mime, actual)) return true
    // Only contents of the same size can match, which is why the size goes along.
    const older = readOlderContents(db, record, status.size)
    // Nearly every file has one version only, and need not be read for this.
    return older.length > 0 && older.includes((await digestOf(filePath)).sha256)
  }

  async function downloadRecord(
    db: SqliteDatabase,
    filePath: string,
    record: WorkspaceCloudAssetRecord,
  ): Promise<FreshFile> {
    // Nothing is written until hash and size have been compared. An empty hash or a size of 0 in
    // the record leaves out that comparison.
    const { localPath, assetId, sha256, size, mime } = record
    const bytes = await readCloudAssetBytes(assetId)
    const refuse = (what: string) => new Error(`云端资源校验失败，${what}不一致`)
    // The recorded hash may be in capitals, so it is lowered before the comparison.
    if (sha256 && sha256Of(bytes) !== sha256.toLowerCase()) throw refuse('内容 hash ')
    if (size > 0 && bytes.length !== size) throw refuse('文件大小')
    const actualMime = workspaceAssetMimeForBytes(bytes, localPath, mime)
    // Meanwhile a new picture may have been saved under the name.
    if (!(await isOutdated(db, filePath, record))) return { filePath, downloaded: false }
    const workId = workOfReferenceOriginal(localPath)
    // The store of reference texts is told before the file appears, not after.
    if (workId) workspace.referenceTexts.expectRecord(workId)
    await writePrivateFile(filePath, bytes)
    // The record has to name the type that the file really has. Otherwise isOutdated could find
    // the two incompatible and have the same file fetched again each time.
    if (actualMime !== mime) repairWorkspaceCloudAssetMime(db, record, actualMime)
    clearCloudAssetRecoveryFailure(db, localPath)
    return { filePath, downloaded: true }
  }

  /** Whoever asks for the same file meanwhile waits for the same download. */
  function download(db: SqliteDatabase, filePath: string, record: WorkspaceCloudAssetRecord): Promise<FreshFile> {
    // The chain is built without waiting, so no other caller can slip in between the lookup and
    // the entry in the map.
    const running =
      downloads.get(filePath) ??
      downloadRecord(db, filePath, record)
        .catch((error) => {
          // Only a lost object is recorded as a block. Other failures, such as a broken
          // connection, pass through unchanged, and the next call tries again.
          if (!isCloudWorkspaceAssetNotFoundError(error)) throw error
          recordCloudAssetRecoveryFailure(db, record, OBJECT_LOST)
          throw new Error(OBJECT_LOST)
        })
        .finally(() => downloads.delete(filePath))
    // Runs before the cleanup in `finally`, which comes in a later microtask even if the download
    // fails at once. The entry therefore cannot be left behind.
    downloads.set(filePath, running)
    return running
  }

  /** Sees to it that the file is here, and no older than the cloud's. Nothing when the cloud does not know it. */
  async function ensureWorkspaceCloudAssetFreshByLocalPath(path: string): Promise<FreshFile | undefined> {
    // Goes from local to remote: the record and the file first, then a question to the team's
    // cloud, and the download last. A file that is up to date needs no request.
    const localPath = assertAllowedCloudAssetLocalPath(path)
    const filePath = dataFilePathFromRelative(workspace.dataDirectory, localPath)
    const db = await workspace.ensureWorkspaceDb()
    let record = readCloudAssetRecordByPath(db, localPath)
    if (record && !(await isOutdated(db, filePath, record))) {
      // Somebody has put the file back, from which the cloud can have it again.
      if (readCloudAssetRecoveryBlock(db, localPath)) clearCloudAssetRecoveryFailure(db, localPath)
      return { filePath, downloaded: false }
    }
    // The cloud is asked only if both the record and the file are missing. A file without a record
    // stays untouched and also gives undefined, so that result does not mean that the file is
    // absent.
    if (!record && !(await unlessMissing(stat(filePath)))) {
      // A failed question is logged and treated like an unknown path, so the caller gets undefined
      // instead of an error.
      record = await resolveCloudWorkspaceAssetByLocalPath(db, localPath).catch((error) => {
        logWarning(`[workspace-image-authority] cloud path resolution of ${localPath} failed:`, error)
        return undefined
      })
    }
    if (!record) return undefined
    // Checked only after the local file. The other way round, a file that has been put back would
    // still fail with the old message, and its block would never be cleared here.
    const block = readCloudAssetRecoveryBlock(db, localPath, record.assetId)
    if (block) throw new Error(block)
    return download(db, filePath, record)
  }

  /** For services that fetch a file themselves. Nothing when the cloud does not have it. */
  async function readWorkspaceCloudAssetSignedUrlByLocalPath(path: string): Promise<SignedAssetUrl | undefined> {
    const localPath = assertAllowedCloudAssetLocalPath(path)
    // Works from the local record alone. A path without one is not looked up in the cloud.
    const record = readCloudAssetRecordByPath(await workspace.ensureWorkspaceDb(), localPath)
    if (!record?.assetId) return undefined
    const text = '读取云端资源地址失败'
    const response = await requestAsset(record.assetId)
    const answer: Partial<AssetDownloadAnswer> & { downloadUrl?: unknown } = await readCloudJson(response, text)
    const url = trimmedText(answer.signedUrl) || trimmedText(answer.downloadUrl)
    // Only an absolute http or https address is passed on. Anything else becomes a 502 with its
    // own code, and the real status is kept beside it.
    if (!/^https?:\/\//i.test(url)) {
      const reason = { status: 502, code: 'CLOUD_RECEIPT_INVALID', httpStatus: response.status }
      throw new CloudWorkspaceHttpError(`${text}：云端未返回有效的素材地址。`, reason)
    }
    const given = finiteNumber(answer.expiresIn) ?? 0
    // A minute is taken off, so that nobody starts with an address about to expire. 600 seconds
    // become 540, a missing value counts as 3600 and gives 3540, and 45 would give -15 and is
    // raised to 30.
    const seconds = Math.max(30, (given > 0 ? given : 3600) - 60)
    return {
      url,
      mimeType: trimmedText(answer.mimeType) || record.mime || mimeFromPath(localPath),
      expiresAt: new Date(Date.now() + seconds * 1000).toISOString(),
      sha256: asText(answer.sha256) || record.sha256,
    }
  }

  return {
    ensureWorkspaceCloudAssetFreshByLocalPath,
    readWorkspaceCloudAssetSignedUrlByLocalPath,

    /** The same, but a file that the cloud has lost is sent to it again. */
    async readWorkspaceCloudAssetSignedUrlWithRecoveryByLocalPath(path: string): Promise<SignedAssetUrl | undefined> {
      const localPath = assertAllowedCloudAssetLocalPath(path)
      const db = await workspace.ensureWorkspaceDb()
      const record = readCloudAssetRecordByPath(db, localPath)
      if (!record) return undefined
      // A known failure ends here, before another request or upload is made.
      const block = readCloudAssetRecoveryBlock(db, localPath, record.assetId)
      if (block) throw new Error(block)
      try {
        return await readWorkspaceCloudAssetSignedUrlByLocalPath(localPath)
      } catch (error) {
        // Only a lost object leads on to the upload. Every other error goes to the caller as it
        // is.
        if (!isCloudWorkspaceAssetNotFoundError(error)) throw error
      }
      const { projectId, kind, entityId } = record
      try {
        await uploads.uploadWorkspaceCloudAssetCandidate({ projectId, kind, localPath, entityId, force: true })
        // Reads the record once more by path instead of reusing the one above, as the upload may
        // have changed it.
        return await readWorkspaceCloudAssetSignedUrlByLocalPath(localPath)
      } catch (error) {
        // Reached when either the upload or the second reading fails. The longer message goes into
        // the block, while the caller gets the original error.
        const message = `云端资源缺失且本机恢复失败：${errorMessage(error, '本机原图恢复失败')}`
        recordCloudAssetRecoveryFailure(db, { projectId, localPath, assetId: '' }, message)
        throw error
      }
    },
  }
}

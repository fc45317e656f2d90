// Brings the files of projects to the cloud. A file goes straight to the object storage; the cloud only signs and records.
import { createReadStream } from 'node:fs'
import type { DigestOfFile } from '@main/support/file-digests'
import { unlessMissing } from '@main/support/missing'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { markWorkspaceCloudEntityDirty } from '@main/workspace/sync-marks'
import { createGate } from '@shared/async/gate'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { assertAllowedCloudAssetLocalPath, isAllowedCloudAssetLocalPath } from '@shared/cloud-sync/asset-paths'
import type {
  AssetContent,
  CommitAssetAnswer,
  SignUploadAnswer,
  WorkspaceAssetCandidate,
} from '@shared/cloud-sync/wire'
import { asRecord, asText, errorMessage, nowIso, trimmedText } from '@shared/values'
import { readCloudErrorDetails } from '../answers'
import type { CloudSyncContext } from '../context'
import {
  cloudAssetIdFor,
  collectWorkspaceCloudAssetIntegrityIssues,
  dataFileExists,
  formatWorkspaceCloudAssetIntegrityError,
  type ImageEntityRef,
  isOptionalFile,
  listWorkspaceImageAssetCandidatesForEntity,
} from './candidates'
import { type ImportState, markAssetImport, settleAssetImports } from './import-marks'
import { detectWorkspaceAssetMimeFromFile, workspaceAssetMimesCompatible } from './mime'
import { dataFilePathFromRelative } from './paths'
import {
  isCompleteCloudAssetRecord,
  readCloudAssetRecord,
  readOlderContents,
  upsertCloudAssetRecord,
  type WorkspaceCloudAssetRecord,
} from './records'
import { canReuseWorkspaceCloudAssetForUser } from './reuse'

const MAX_PARALLEL_UPLOADS = 4
const SOURCE_MISSING = '本机找不到资源文件'

export interface UploadProgress {
  completed: number
  total: number
  failed: number
  currentLabel?: string
  error?: string
}

export interface UploadOptions {
  /** The first upload of a project, whose progress outlives a hard end. */
  importOperationId?: string
  onProgress?(progress: UploadProgress): void
  /** The cloud has lost the file that its record names. */
  force?: boolean
}

interface Outcome {
  state: ImportState
  record?: WorkspaceCloudAssetRecord
}

function checkReceipt(receipt: Partial<CommitAssetAnswer>, { sha256, size, mime }: AssetContent): void {
  const refuse = (what: string) => {
    throw new Error(`云端资源提交校验失败：服务端${what}与本地内容不一致`)
  }
  if (receipt.sha256 && receipt.sha256.toLowerCase() !== sha256) refuse(' SHA-256 ')
  if (receipt.size !== undefined && Number(receipt.size) !== size) refuse('文件大小')
  if (!workspaceAssetMimesCompatible(receipt.mime, mime)) refuse(' MIME ')
}

export type AssetUploads = ReturnType<typeof createAssetUploads>

export function createAssetUploads(
  { client, cloud, workspace }: Pick<CloudSyncContext, 'client' | 'cloud' | 'workspace'>,
  digestOf: DigestOfFile,
) {
  const uploaders = createGate(MAX_PARALLEL_UPLOADS)
  const paths = createKeyedSerialQueue()

  async function uploadFileToSignedUrl(signed: Partial<SignUploadAnswer>, file: string, { mime, size }: AssetContent) {
    if (signed.alreadyUploaded) return
    const url = trimmedText(signed.uploadUrl)
    if (!url) throw new Error('云端未返回资源上传地址')
    const headers = new Headers({ 'Content-Type': mime, 'Content-Length': String(size) })
    for (const [name, value] of Object.entries(asRecord(signed.headers))) headers.set(name, asText(value))
    const method = trimmedText(signed.method).toUpperCase() === 'POST' ? 'POST' : 'PUT'
    const failed = (detail: string) => new Error(`上传资源到 COS 失败：${detail}`)
    const response = await cloud
      .duskmereUploadToSignedUrl(url, { method, headers, body: createReadStream(file) })
      .catch((error) => {
        throw failed(errorMessage(error))
      })
    if (!response.ok) throw failed((await readCloudErrorDetails(response)).message)
    await response.body?.cancel()
  }

  async function uploadFile(
    db: SqliteDatabase,
    candidate: WorkspaceAssetCandidate,
    userId: string,
    force: boolean | undefined,
  ): Promise<Outcome> {
    const { projectId, localPath } = candidate
    // No file can be there, and the others are to go.
    if (!isAllowedCloudAssetLocalPath(localPath)) return { state: 'missing' }
    const file = dataFilePathFromRelative(workspace.dataDirectory, localPath)
    const known = readCloudAssetRecord(db, projectId, localPath)
    const digest = await unlessMissing(digestOf(file))
    // What others have uploaded need not be here.
    const isDispensable = isCompleteCloudAssetRecord(known) || isOptionalFile(candidate.kind)
    if (!digest?.size) return { state: isDispensable ? 'reused' : 'missing' }
    const { sha256, size } = digest
    const content = { sha256, size, mime: await detectWorkspaceAssetMimeFromFile(file, localPath) }
    if (!force && known && isCompleteCloudAssetRecord(known)) {
      if (canReuseWorkspaceCloudAssetForUser(known, sha256, userId)) {
        return { state: 'reused', record: { ...known, ...content } }
      }
      // Somebody has replaced the picture since. The new one comes here when it is next read.
      if (readOlderContents(db, known, size).includes(sha256)) return { state: 'reused' }
    }

    // One record for each path: a file that has moved to another owner keeps the one that it has.
    const { id, kind, entityId } = known ?? candidate
    const asset = { id, projectId, kind, localPath, entityId, ...content }
    const signed = await client.signCloudWorkspaceAssetUpload(asset)
    await uploadFileToSignedUrl(signed, file, content)
    const identity = { assetId: trimmedText(signed.assetId) || id, objectKey: trimmedText(signed.objectKey) }
    const receipt = await client.commitCloudWorkspaceAsset({ ...asset, ...identity })
    checkReceipt(receipt, content)
    const record = {
      ...asset,
      assetId: asText(receipt.assetId) || identity.assetId,
      objectKey: asText(receipt.objectKey) || identity.objectKey,
      objectVersionId: asText(receipt.objectVersionId),
      uploadedByUserId: userId,
      updatedAt: asText(receipt.updatedAt) || nowIso(),
    }
    inTransaction(db, () => {
      upsertCloudAssetRecord(db, record)
      markWorkspaceCloudEntityDirty(db, { projectId, entityType: 'asset', entityId: id })
    })
    return { state: 'success', record }
  }

  /** Tries all of them, then fails with the first failure. Answers the records of what the cloud has now. */
  async function uploadWorkspaceCloudAssetCandidates(
    candidates: readonly WorkspaceAssetCandidate[],
    { importOperationId, onProgress, force }: UploadOptions = {},
  ): Promise<WorkspaceCloudAssetRecord[]> {
    const db = await workspace.ensureWorkspaceDb()
    const session = await cloud.getDuskmerePublicSession().catch(() => null)
    const total = candidates.length
    const counts = { completed: 0, failed: 0 }
    const failures: unknown[] = []

    function note(candidate: WorkspaceAssetCandidate, state: ImportState, error?: string): void {
      if (importOperationId) markAssetImport(db, importOperationId, candidate, state, error)
      else if (state !== 'failed') settleAssetImports(db, candidate, state)
    }
    function report(candidate: WorkspaceAssetCandidate, error?: string): void {
      counts[error ? 'failed' : 'completed']++
      onProgress?.({ ...counts, total, currentLabel: candidate.localPath, ...(error && { error }) })
    }
    async function upload(candidate: WorkspaceAssetCandidate): Promise<WorkspaceCloudAssetRecord[]> {
      try {
        const { state, record } = await uploadFile(db, candidate, session?.user.id ?? '', force)
        const isMissing = state === 'missing'
        note(candidate, state, isMissing ? SOURCE_MISSING : undefined)
        report(candidate, isMissing ? `${SOURCE_MISSING}，已保留为待恢复项` : undefined)
        return record ? [record] : []
      } catch (error) {
        const message = errorMessage(error, '上传资源失败')
        note(candidate, 'failed', message)
        report(candidate, message)
        failures.push(error)
        return []
      }
    }

    if (importOperationId) {
      inTransaction(db, () => {
        for (const candidate of candidates) markAssetImport(db, importOperationId, candidate, 'pending')
      })
    }
    const records = await Promise.all(
      candidates.map((candidate) => paths.run(candidate.localPath, () => uploaders.run(() => upload(candidate)))),
    )
    if (failures.length > 0) throw failures[0]
    return records.flat()
  }

  return {
    uploadWorkspaceCloudAssetCandidates,

    /** What is unresolved then has no file on this machine; any other trouble fails the call. */
    async uploadWorkspaceCloudImageAssetsForEntity(projectId: string, entity: ImageEntityRef) {
      await client.assertCloudWorkspaceSyncContractCompatible()
      const db = await workspace.ensureWorkspaceDb()
      const candidates = listWorkspaceImageAssetCandidatesForEntity(db, projectId, entity)
      const uploaded = await uploadWorkspaceCloudAssetCandidates(candidates)
      const localFileExists = dataFileExists(workspace.dataDirectory)
      const unresolved = collectWorkspaceCloudAssetIntegrityIssues(db, projectId, { localFileExists, entity })
      const open = unresolved.filter(({ reason }) => reason !== 'source-missing')
      if (open.length > 0) throw new Error(formatWorkspaceCloudAssetIntegrityError(open))
      return { uploaded, unresolved }
    },

    /** Nothing when there is no such file. */
    async uploadWorkspaceCloudAssetCandidate(
      file: Omit<WorkspaceAssetCandidate, 'id'> & Pick<UploadOptions, 'force'>,
    ): Promise<WorkspaceCloudAssetRecord | undefined> {
      await client.assertCloudWorkspaceSyncContractCompatible()
      const { force, ...rest } = file
      const candidate = { ...rest, localPath: assertAllowedCloudAssetLocalPath(file.localPath, file.kind) }
      const id = cloudAssetIdFor(candidate)
      return (await uploadWorkspaceCloudAssetCandidates([{ id, ...candidate }], { force }))[0]
    },
  }
}

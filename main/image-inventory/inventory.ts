// Every picture of the workspace: who names it, whether its file is here, and what the cloud says of it. Two inventories
// prove that a step between them has lost no reference.
import { join, resolve } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import type { DigestOfFile } from '@main/support/file-digests'
import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { nowIso } from '@shared/values'
import { listManagedImages, type ManagedImage } from './files'
import {
  addReference,
  type CloudCopy,
  collectWorkspaceReferences,
  fileKey,
  type ImageReference,
  placeKey,
} from './references'

const MISMATCH = '本机图片与云端 asset 校验不一致，已冻结自动覆盖/删除，等待重新校验或人工分叉为新 assetId'
const SOURCE_MISSING = '本机原图不存在，保留原始引用等待恢复'

export interface WorkspaceImageInventoryEntry
  extends CloudCopy,
    Pick<ManagedImage, 'sha256' | 'size' | 'mime' | 'error'>,
    Omit<ImageReference, 'sourceKinds' | 'isProtected'> {
  absolutePath: string
  status: 'active' | 'source-missing' | 'ambiguous' | 'protected'
  sourceKinds: string[]
}

export interface WorkspaceImageInventory {
  formatVersion: 1
  createdAt: string
  dataDir: string
  projectIds: string[]
  entries: WorkspaceImageInventoryEntry[]
  summary: { total: number; active: number; sourceMissing: number; ambiguous: number; protected: number }
  /** Of the entries without their `absolutePath`. */
  inventoryHash: string
}

const NO_CLOUD_COPY: CloudCopy = {
  assetId: '',
  assetEntityId: '',
  objectKey: '',
  cloudSha256: '',
  cloudSize: 0,
  cloudMime: '',
}

const differs = <T>(local: T, cloud: T) => Boolean(local && cloud && local !== cloud)

function entryOf(
  dataDir: string,
  { sourceKinds, isProtected, ...place }: ImageReference,
  file: ManagedImage | undefined,
  cloud: CloudCopy,
): WorkspaceImageInventoryEntry {
  const isMismatch =
    file !== undefined &&
    (differs(file.sha256, cloud.cloudSha256) ||
      (cloud.cloudSize > 0 && cloud.cloudSize !== file.size) ||
      differs(file.mime, cloud.cloudMime))
  const status = !file ? 'source-missing' : file.error || isMismatch ? 'ambiguous' : 'active'
  const { sha256 = '', size = 0, mime = '' } = file ?? {}
  return {
    ...place,
    ...cloud,
    absolutePath: join(dataDir, place.localPath),
    sha256,
    size,
    mime,
    status: isProtected ? 'protected' : status,
    sourceKinds: [...sourceKinds].sort(),
    error: file?.error || (isMismatch ? MISMATCH : file ? '' : SOURCE_MISSING),
  }
}

interface InventoryRequest {
  db: SqliteDatabase
  dataDir: string
  /** All projects when absent. */
  projectIds?: readonly string[]
  digestOf: DigestOfFile
}

export async function buildWorkspaceImageInventory(request: InventoryRequest): Promise<WorkspaceImageInventory> {
  const { db, digestOf } = request
  const dataDir = resolve(request.dataDir)
  const wanted = request.projectIds && new Set(request.projectIds)
  const collected = collectWorkspaceReferences(db, wanted)
  const { references, cloudCopies } = collected
  const files = new Map((await listManagedImages(dataDir, wanted, digestOf)).map((file) => [file.localPath, file]))
  for (const { projectId, localPath } of files.values()) {
    if (cloudCopies.has(fileKey(projectId, localPath))) continue
    const place = { projectId, localPath, targetType: 'unknown', targetId: '', collectionKey: 'orphan_file' }
    addReference(collected, place, 'managed_directory')
  }

  const entries = [...references]
    .sort(([left], [right]) => left.localeCompare(right))
    .map(([, reference]) => {
      const cloud = cloudCopies.get(fileKey(reference.projectId, reference.localPath)) ?? NO_CLOUD_COPY
      return entryOf(dataDir, reference, files.get(reference.localPath), cloud)
    })
  const count = (status: WorkspaceImageInventoryEntry['status']) =>
    entries.filter((entry) => entry.status === status).length
  return {
    formatVersion: 1,
    createdAt: nowIso(),
    dataDir,
    projectIds: [...new Set(entries.map(({ projectId }) => projectId))].sort(),
    entries,
    summary: {
      total: entries.length,
      active: count('active'),
      sourceMissing: count('source-missing'),
      ambiguous: count('ambiguous'),
      protected: count('protected'),
    },
    inventoryHash: hashPayload(entries.map(({ absolutePath, ...entry }) => entry)),
  }
}

export const writeWorkspaceImageInventory = (path: string, inventory: WorkspaceImageInventory): Promise<void> =>
  writePrivateFile(path, JSON.stringify(inventory, null, 2))

/** Throws when a reference is gone. Another state of its file is no loss. */
export function assertWorkspaceImageInventoryPreservesSources(
  before: Pick<WorkspaceImageInventory, 'entries'>,
  after: Pick<WorkspaceImageInventory, 'entries'>,
): void {
  const kept = new Set(after.entries.map(placeKey))
  const lost = before.entries.filter((entry) => !kept.has(placeKey(entry)))
  if (!lost[0]) return
  throw new Error(`图片无损校验失败：迁移后缺少 ${lost.length} 条原始图片引用，首条为 ${lost[0].localPath}`)
}

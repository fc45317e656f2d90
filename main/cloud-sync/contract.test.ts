/*
 * Checks the gates that stand before an upload: whether the cloud's stated capabilities suffice,
 * how long such an answer is remembered, and which entity types a team patch may hold in its
 * scope. The reading of capabilities is mocked, so the number of calls shows when the cache was
 * used.
 */
import { evaluateWorkspaceCloudSyncContract, type WorkspaceCloudSyncContract } from '@shared/cloud-sync/contract'
import { WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'
import { assertTeamWorkspacePatchAllowed } from '@shared/cloud-sync/scopes'
import { expect, it, vi } from 'vitest'
import { CLOUD_WORKSPACE_CONTRACT_CACHE_MS, createWorkspaceSyncContract } from './contract'
import { isPermanentCloudWorkspaceOutboxError } from './state/outbox'

const types: string[] = [...WORKSPACE_CLOUD_SYNC_ENTITY_TYPES]
const capabilities = {
  protocolVersion: 2,
  supportedEntityTypes: types,
  chapterAssetAssociations: true,
  canonicalImageReferences: true,
  distributedImageTombstones: true,
}
const CURRENT: WorkspaceCloudSyncContract = { schemaVersion: 1, capabilities }
/**
 * Speaks protocol 1 and lacks the association types, yet counts as compatible. The same list under
 * protocol 2 is rejected in the table below, because the newer protocol has to bring them.
 */
const OLDER = {
  schemaVersion: 1,
  capabilities: { protocolVersion: 1, supportedEntityTypes: types.filter((type) => !type.includes('association')) },
}

// An empty list of reasons stands for compatible. A version that is no number is read as 0.
it.each<[unknown, string[]]>([
  [CURRENT, []],
  [OLDER, []],
  [{ ...CURRENT, schemaVersion: 'x' }, ['schemaVersion 0 < 1']],
  [
    { ...OLDER, capabilities: { ...OLDER.capabilities, protocolVersion: 2 } },
    ['缺少实体类型：chapter_asset_association', '缺少云端权威图片引用', '缺少分布式图片删除墓碑'],
  ],
  ['<html>', ['schemaVersion 0 < 1', 'protocolVersion 0 < 1', `缺少实体类型：${types.join(', ')}`]],
])('judges what a cloud can do: %#', (answer, reasons) => {
  expect(evaluateWorkspaceCloudSyncContract(answer)).toMatchObject({ compatible: reasons.length === 0, reasons })
})

it('asks once at a time, remembers an answer but no failure, and stops what the cloud cannot take', async () => {
  vi.useFakeTimers()
  const read = vi.fn<() => Promise<WorkspaceCloudSyncContract>>().mockRejectedValueOnce(new Error('断网'))
  const contract = createWorkspaceSyncContract(read)
  const refusal = '无法确认团队云与当前桌面版本兼容，已在上传任何资源前安全停止。断网'
  await expect(contract.assertCloudWorkspaceSyncContractCompatible()).rejects.toThrow(refusal)
  read.mockResolvedValueOnce(OLDER)
  // Both calls start before the answer is there and must share one read. The association check
  // after them is refused from the remembered answer, so the count stays at two: the failure and
  // this one.
  await Promise.all([1, 2].map(contract.assertCloudWorkspaceSyncContractCompatible))
  await expect(contract.assertChapterAssetAssociationCloudWriteCompatible()).rejects.toThrow(
    '云端尚未支持单集资产关联同步',
  )
  expect(read).toHaveBeenCalledTimes(2)
  // Lets the remembered answer expire, so that the empty object is read next. That incompatibility
  // must count as permanent for the outbox, so the error itself is caught and examined.
  vi.advanceTimersByTime(CLOUD_WORKSPACE_CONTRACT_CACHE_MS)
  read.mockResolvedValueOnce({})
  const incompatible = await contract.assertCloudWorkspaceSyncContractCompatible().catch((error) => error)
  expect(isPermanentCloudWorkspaceOutboxError(incompatible)).toBe(true)
  vi.useRealTimers()
})

// An empty refusal means that the patch passes. `chapter` occurs twice in the third case and is
// named once, in the order of the changes.
it.each([
  [undefined, ['character'], 'TEAM_WORKSPACE_SCOPE_REQUIRED: 团队项目写入必须声明职责域'],
  ['graph-assets', ['character', 'chapter_asset_association', 'asset'], ''],
  ['graph-assets', ['chapter', 'scene_family', 'asset(x)', 'chapter'], '包含不属于该职责域的实体：chapter, asset(x)'],
  ['canonical-chapter', ['chapter'], ''],
  ['canonical-chapter', ['chapter', 'character'], '：character'],
])('a team patch of scope %s with %j', (scope, entityTypes, refusal) => {
  const changes = entityTypes.map((entityType) => ({ entityType }))
  const check = () => assertTeamWorkspacePatchAllowed({ scope, changes })
  if (refusal) expect(check).toThrow(refusal)
  else check()
})

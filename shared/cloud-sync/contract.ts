/*
 * Decides from the cloud's stated versions and capabilities whether this build may synchronize
 * with it. Each unmet requirement becomes a reason, an answer without reasons is compatible, and
 * the reasons are joined into the message shown to the user. Whether chapter associations can be
 * sent is a separate, stricter question.
 */
import { asList, asRecord, finiteNumber } from '@shared/values'
import { WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION } from '../cloud/headers'
import { WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from './entity-types'

export const WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION = 1
/**
 * From here up to WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION a cloud counts as older but can still be
 * compatible.
 */
export const WORKSPACE_CLOUD_SYNC_MIN_WRITE_PROTOCOL_VERSION = 1

/** The cloud's answer to the capability read. Any member may be missing or malformed. */
export interface WorkspaceCloudSyncContract {
  schemaVersion?: number
  capabilities?: {
    protocolVersion?: number
    supportedEntityTypes?: string[]
    chapterAssetAssociations?: boolean
    canonicalImageReferences?: boolean
    distributedImageTombstones?: boolean
    canonicalImageCollections?: boolean
    teamProduction?: Record<string, unknown>
  }
}

export interface WorkspaceCloudSyncCompatibility {
  compatible: boolean
  remoteSchemaVersion: number
  remoteProtocolVersion: number
  missingEntityTypes: string[]
  /** One for each requirement that is not met. */
  reasons: string[]
}

/** 0 when absent, NaN when it is no number. */
const versionOf = (value: unknown) => (value === undefined || value === null ? 0 : (finiteNumber(value) ?? Number.NaN))

/**
 * Written as a negation because every comparison with NaN is false: "version < required" would let
 * a malformed version pass.
 */
const isBelow = (version: number, required: number) => !(version >= required)

export function evaluateWorkspaceCloudSyncContract(answer: unknown): WorkspaceCloudSyncCompatibility {
  const { schemaVersion, capabilities: stated } = asRecord(answer)
  const capabilities = asRecord(stated)
  const remoteSchemaVersion = versionOf(schemaVersion)
  const remoteProtocolVersion = versionOf(capabilities.protocolVersion)
  const supported = asList(capabilities.supportedEntityTypes)
  // An absent version (0) or a malformed one (NaN) is not older, so it gets no exemption for
  // associations.
  const isOlder = remoteProtocolVersion > 0 && remoteProtocolVersion < WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION
  // An older cloud is still written to; only associations stay here then.
  const missingEntityTypes = WORKSPACE_CLOUD_SYNC_ENTITY_TYPES.filter(
    (type) => !supported.includes(type) && !(isOlder && type === 'chapter_asset_association'),
  )

  const reasons: string[] = []
  const requireVersion = (name: string, version: number, required: number) => {
    // NaN is shown as 0, so an absent and a malformed schema version both read "schemaVersion 0 <
    // 1".
    if (isBelow(version, required)) reasons.push(`${name} ${version || 0} < ${required}`)
  }
  requireVersion('schemaVersion', remoteSchemaVersion, WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION)
  requireVersion('protocolVersion', remoteProtocolVersion, WORKSPACE_CLOUD_SYNC_MIN_WRITE_PROTOCOL_VERSION)
  if (missingEntityTypes.length > 0) reasons.push(`缺少实体类型：${missingEntityTypes.join(', ')}`)
  // These two are asked only of a cloud that states the current protocol or a newer one; an older
  // cloud is not refused for lacking them. Anything but a literal true counts as lacking.
  if (remoteProtocolVersion >= WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION) {
    if (capabilities.canonicalImageReferences !== true) reasons.push('缺少云端权威图片引用')
    if (capabilities.distributedImageTombstones !== true) reasons.push('缺少分布式图片删除墓碑')
  }
  return { compatible: reasons.length === 0, remoteSchemaVersion, remoteProtocolVersion, missingEntityTypes, reasons }
}

/**
 * An older cloud can pass evaluateWorkspaceCloudSyncContract and still get false here, so
 * compatibility alone does not permit sending associations. The version, the flag and the listed
 * entity type must all agree; a missing or malformed answer gives false.
 */
export function supportsChapterAssetAssociations(answer: unknown): boolean {
  const capabilities = asRecord(asRecord(answer).capabilities)
  return (
    versionOf(capabilities.protocolVersion) >= WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION &&
    capabilities.chapterAssetAssociations === true &&
    asList(capabilities.supportedEntityTypes).includes('chapter_asset_association')
  )
}

/** The outbox takes "协议不兼容" for a failure that no retry can mend. */
export const formatWorkspaceCloudSyncContractError = ({ reasons }: WorkspaceCloudSyncCompatibility): string =>
  `团队云与当前桌面版本的同步协议不兼容（${reasons.join('；')}），未上传任何内容，请更新桌面端或云端服务后重试。`

// Which candidates an import may not place by itself. They are never guessed at: they wait for the review.
import { normalizeAssetCandidateName } from '@shared/assets/candidate-name'
import { aliasesInTags, isFormOfAddress } from '@shared/characters/aliases'
import { withoutNote } from '@shared/characters/found-names'
import type { CharacterTag } from '@shared/characters/types'
import { deletionTest } from '@shared/extraction/deletions'
import type { PayloadGroup } from '@shared/long-text-decomposition/assets/types'
import { normalizePropName } from '@shared/props/labels'
import { normalizeSceneIdentityText } from '@shared/scenes/identity'
import { asList, asRecord, groupBy, recordList, trimmedText } from '@shared/values'
import type { AssetAutoPlanRequest } from './plan-request'
import type { RowIdentity } from './projection'

export const HOLD_REASONS = {
  occupiedId: '稳定资产编号已被占用，需核对已保存记录',
  sameName: '项目中已有同名资产，需确认是否合并',
  deleted: '图鉴里删除过，要不要加回由你决定',
  update: '候选会改动已有资产，需确认是否合并',
  unresolved: '同名候选的身份尚未核实，需确认是否为同一资产',
  parent: '关联资产或基础状态需要人工确认',
  propLink: '道具关联的人物或场景无法唯一定位',
}

interface Labelled {
  name: string
  aliases?: readonly string[]
  tags?: readonly (string | CharacterTag)[]
  familyName?: string
}

export interface Candidate<Row = Labelled> {
  path: string
  row: Row & RowIdentity
  assetId: string
  /** Why it is held; empty while it is not. */
  reason: string
  /** It is held when one of these is. */
  dependsOn: Candidate<unknown>[]
}

function labelsFor(group: PayloadGroup, { name, aliases = [], tags = [] }: Labelled): string[] {
  const names = [name, ...aliases]
  if (group === 'characters') {
    const labels = tags.map((tag) => (typeof tag === 'string' ? { label: tag } : tag))
    names.push(...names.flatMap((text) => text.split(/[/／]/)))
    names.push(...aliasesInTags(labels), withoutNote(name))
  }
  const labels = names.map((text) => (group === 'props' ? normalizePropName : normalizeAssetCandidateName)(text))
  if (group === 'scenes') labels.push(normalizeSceneIdentityText(name))
  return [...new Set(labels)].filter(Boolean)
}

/** From a label to the ids of all assets that bear it. */
export function indexByLabel(group: PayloadGroup, assets: readonly (Labelled & { id: string })[]) {
  const pairs = assets.flatMap((asset) => labelsFor(group, asset).map((label) => ({ label, id: asset.id })))
  const index = groupBy(pairs, ({ label }) => label)
  return (label: string) => index.get(label)?.map(({ id }) => id) ?? []
}

function readIdentity<Row extends RowIdentity>(row: Row): Row {
  const isUsable = trimmedText(row?.longTextIdentityId) && row.longTextEvidenceIds.every((id) => trimmedText(id))
  if (!isUsable) throw new Error('有一张资产卡对不上图鉴里的条目，没有存入，请重试入库')
  return row
}

export function hold(candidate: Candidate<unknown>, reason: string): void {
  candidate.reason ||= reason
}

/** The rows of one group, held where they may be an asset that exists or one another. */
export function readCandidates<Row extends Labelled & RowIdentity>(
  { sidecar, assetType, deletions }: AssetAutoPlanRequest,
  group: PayloadGroup,
  rows: readonly Row[],
  existing: readonly (Labelled & { id: string })[],
  assetIdOf: (row: Row) => string,
): Candidate<Row>[] {
  const clusters = recordList(asRecord(sidecar).unresolvedClusters)
  const unresolved = new Set(clusters.flatMap(({ entityIds }) => asList(entityIds)))
  const bearers = indexByLabel(group, existing)
  const namesakes = indexByLabel(
    group,
    existing.map(({ id, name }) => ({ id, name })),
  )
  const isDeleted = group === assetType ? deletionTest(assetType, deletions) : () => false
  const takenIds = new Set(existing.map(({ id }) => id))

  function isKnown({ name }: Row, label: string): boolean {
    const isAddress = group === 'characters' && isFormOfAddress(label) && label !== normalizeAssetCandidateName(name)
    return (isAddress ? namesakes : bearers)(label).length > 0
  }

  function reasonOf(row: Row, assetId: string): string {
    if (row.previousAssetId) return HOLD_REASONS.update
    if (!assetId || takenIds.has(assetId)) return HOLD_REASONS.occupiedId
    const meant = row.knownName ? labelsFor(group, { name: row.knownName }) : []
    if (meant.some((label) => namesakes(label).length > 0)) return HOLD_REASONS.sameName
    if (labelsFor(group, row).some((label) => isKnown(row, label))) return HOLD_REASONS.sameName
    if (isDeleted(row)) return HOLD_REASONS.deleted
    return unresolved.has(row.longTextIdentityId) ? HOLD_REASONS.unresolved : ''
  }

  return rows.map(readIdentity).map((row, index) => {
    const assetId = row.name.trim() && assetIdOf(row)
    return { path: `${group}.${index}`, row, assetId, reason: reasonOf(row, assetId), dependsOn: [] }
  })
}

export function link(candidate: Candidate<unknown>, parent: Candidate<unknown> | undefined): void {
  if (parent) candidate.dependsOn.push(parent)
  else hold(candidate, HOLD_REASONS.parent)
}

/** Until nothing depends on a held candidate. */
export function spreadHolds(candidates: readonly Candidate<unknown>[]): void {
  const isCaught = ({ reason, dependsOn }: Candidate<unknown>) => !reason && dependsOn.some((parent) => parent.reason)
  for (let caught = candidates.filter(isCaught); caught.length; caught = candidates.filter(isCaught))
    for (const candidate of caught) hold(candidate, HOLD_REASONS.parent)
}

export const isFree = ({ reason }: Candidate<unknown>) => !reason

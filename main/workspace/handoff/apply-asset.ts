import type { SqliteDatabase } from '@main/support/sqlite'
import { normalizeCharacterAssetKind } from '@shared/characters/asset-kind'
import { replacingDossier } from '@shared/characters/dossier'
import { FORM_TAG } from '@shared/characters/form'
import { normalizeCharacterTags } from '@shared/characters/tags'
import type { CharacterTag } from '@shared/characters/types'
import type { AssetMutation, AssetMutationPayload } from '@shared/mutations/types'
import {
  asList,
  asRecord,
  nowIso,
  parseJson,
  recordList,
  type UnknownRecord,
  uniqueBy,
  uniqueTrimmedList,
} from '@shared/values'
import { cellText, type Row } from '../rows/codec'
import { insertRow, selectRow, statement, updateRow, upsertRow } from '../rows/statements'
import { linkSceneFamily } from './family-link'
import { ASSET_TABLES, assetRowSha, findAssetIdByName, readAssetRow, readAssetSha } from './fingerprint'

const ASSET_WRITES = { name: 'decomposition_asset_writes', key: ['entity_type', 'entity_id'] }

/** How a repairing job found the row that it is about to write. */
export interface AssetRepairBaseline {
  sha: string
  jobId: string
  /** No job owned the row then. */
  adoptUnowned: boolean
}

export function assetConflict(text: string, mutation: AssetMutation, targetEntityId = mutation.entityId) {
  const { mutationId, entityId } = mutation
  return Object.assign(new Error(`decomposition.conflict: ${text}`), {
    code: 'workspace.asset_conflict',
    mutationId,
    entityId,
    targetEntityId,
  })
}

function assertWritable(
  db: SqliteDatabase,
  mutation: AssetMutation,
  current: Row | undefined,
  baseline?: AssetRepairBaseline,
): void {
  const { entityType, entityId, projectId, payload } = mutation
  const expected = baseline?.sha ?? payload.expectedSha256
  if (!current) {
    if (expected) throw assetConflict('目标资产已被删除', mutation)
    const namesake = findAssetIdByName(db, entityType, projectId, payload.name)
    if (namesake) throw assetConflict('已存在同名资产', mutation, namesake)
    return
  }
  const actual = assetRowSha(entityType, current)
  const lastWrite = selectRow(db, ASSET_WRITES, { entity_type: entityType, entity_id: entityId })
  if (baseline && (lastWrite ? lastWrite.job_id !== baseline.jobId : !baseline.adoptUnowned)) {
    throw assetConflict('目标资产不属于当前任务', mutation)
  }
  // Two cards of one job may name the same asset; the second was built before the first was written.
  const isOwnWrite = lastWrite?.sha === actual && lastWrite.job_id === mutation.jobId
  if (actual !== expected && !isOwnWrite) throw assetConflict('目标资产已被修改', mutation)
}

/** The stored tags and the card's, whose form replaces the stored one. */
function unitedTags(stored: unknown, labels: unknown): CharacterTag[] {
  const tags = [...normalizeCharacterTags(parseJson(stored)), ...normalizeCharacterTags(labels)]
  const form = tags.findLast(({ label }) => FORM_TAG.test(label))?.label
  return normalizeCharacterTags(tags.filter(({ label }) => label === form || !FORM_TAG.test(label)))
}

// A card knows only the chapters of its own job. Where else the asset appears was found by others.

function unitedTitles(stored: unknown, titles: unknown): string[] {
  return uniqueTrimmedList([...asList(stored), ...asList(titles)])
}

function unitedEvidence(stored: unknown, found: unknown): UnknownRecord[] {
  const passageOf = ({ chapterTitle, snippet }: UnknownRecord) => JSON.stringify([chapterTitle, snippet])
  return uniqueBy([...recordList(stored), ...recordList(found)], passageOf)
}

function mergedProfile(stored: unknown, profile: unknown, isRepair: boolean): UnknownRecord {
  const [held, given] = [asRecord(parseJson(stored)), asRecord(profile)]
  if (isRepair) return { ...held, ...given }
  return {
    ...held,
    ...given,
    importance: held.importance ?? given.importance,
    sourceEvidence: unitedEvidence(held.sourceEvidence, given.sourceEvidence),
    firstSeenTitle: held.firstSeenTitle || given.firstSeenTitle || '',
    chapterTitles: unitedTitles(held.chapterTitles, given.chapterTitles),
  }
}

function characterColumns(card: AssetMutationPayload, current: Row = {}, isRepair = false): Row {
  return {
    description: isRepair ? card.description : replacingDossier(card.description ?? '', cellText(current.description)),
    role: card.role,
    appearance_description: card.appearanceDescription,
    asset_kind: card.assetKind && normalizeCharacterAssetKind(card.assetKind),
    tags_json: JSON.stringify(unitedTags(current.tags_json, card.tags)),
    character_profile_json: JSON.stringify(mergedProfile(current.character_profile_json, card.profile, isRepair)),
  }
}

function sceneColumns(card: AssetMutationPayload, current: Row = {}): Row {
  const found = card.evidence.map((entry) => ({ ...entry, snippet: entry.quote }))
  return {
    type: card.type,
    visual_description: card.visualDescription,
    importance: card.importance,
    evidence_json: JSON.stringify(unitedEvidence(parseJson(current.evidence_json), found)),
    chapter_titles_json: JSON.stringify(unitedTitles(parseJson(current.chapter_titles_json), card.chapterTitles)),
    first_seen_title: current.first_seen_title || card.chapterTitles[0],
    updated_at: nowIso(),
    created_at: current.created_at ?? nowIso(),
  }
}

function propColumns(card: AssetMutationPayload, current: Row = {}): Row {
  return {
    ...sceneColumns(card, current),
    aliases_json: JSON.stringify(
      uniqueTrimmedList([...asList(parseJson(current.aliases_json)), ...asList(card.aliases)]),
    ),
    story_function: card.storyFunction,
    current_state: card.currentState,
  }
}

const COLUMNS_OF = { character: characterColumns, scene_location: sceneColumns, prop_item: propColumns }

/** One step of a batch, inside its transaction. An empty text of a card leaves the author's; only a repair clears. */
export function applyAssetMutation(db: SqliteDatabase, mutation: AssetMutation, baseline?: AssetRepairBaseline): void {
  const { entityType, entityId, projectId, payload } = mutation
  const table = ASSET_TABLES[entityType]
  const current = readAssetRow(db, entityType, projectId, entityId)
  assertWritable(db, mutation, current, baseline)

  const columns = {
    name: payload.name,
    description: payload.description,
    ...COLUMNS_OF[entityType](payload, current, baseline !== undefined),
  }
  const given = Object.entries(columns).filter(([, value]) => value !== undefined && (value !== '' || baseline))
  const row: Row = { project_id: projectId, id: entityId, ...Object.fromEntries(given) }
  if (current) updateRow(db, table, row)
  else {
    const end = statement(db, `SELECT max(sort_order) + 1 AS position FROM ${table.name} WHERE project_id = ?`).get(
      projectId,
    )
    insertRow(db, table, { ...row, sort_order: end?.position ?? 0 })
  }
  if (entityType === 'scene_location') linkSceneFamily(db, mutation, current)
  upsertRow(db, ASSET_WRITES, {
    entity_type: entityType,
    entity_id: entityId,
    project_id: projectId,
    sha: readAssetSha(db, entityType, projectId, entityId),
    job_id: baseline?.jobId ?? mutation.jobId ?? '',
    written_at: nowIso(),
  })
}

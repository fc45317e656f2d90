import type { SqliteDatabase } from '@main/support/sqlite'
import { type WithRemovals, withoutRemoved } from '@shared/assets/removed-labels'
import type { WithTitledChapters } from '@shared/chapters/types'
import { hasMeaningfulCharacterAgeProfile } from '@shared/characters/age-profile'
import { normalizeCharacterAssetKind } from '@shared/characters/asset-kind'
import { completedDossier } from '@shared/characters/dossier'
import { isFormTag } from '@shared/characters/form'
import { characterTagLabels, normalizeCharacterTags } from '@shared/characters/tags'
import type { CharacterTag } from '@shared/characters/types'
import { firstSeenIn } from '@shared/extraction/review/rows'
import type { AssetMutation, AssetMutationPayload } from '@shared/mutations/types'
import { isStandIn } from '@shared/stand-ins/texts'
import {
  asList,
  asRecord,
  nowIso,
  parseJson,
  recordList,
  trimmedList,
  type UnknownRecord,
  uniqueBy,
  uniqueTrimmedList,
} from '@shared/values'
import { tyingCardsTo } from '@shared/workspace/titled-chapters'
import { cellText, type Row } from '../rows/codec'
import { insertRow, selectRow, statement, updateRow, upsertRow } from '../rows/statements'
import { linkSceneFamily } from './family-link'
import { ASSET_TABLES, assetRowSha, readAssetRow, readAssetSha } from './fingerprint'

const ASSET_WRITES = { name: 'decomposition_asset_writes', key: ['entity_type', 'entity_id'] }

/** How a repairing job found the row that it is about to write. */
export interface AssetRepairBaseline {
  sha: string
  jobId: string
  /** No job owned the row then. */
  adoptUnowned: boolean
}

function assertRepairable(
  db: SqliteDatabase,
  mutation: AssetMutation,
  current: Row | undefined,
  baseline: AssetRepairBaseline,
) {
  const { entityType, entityId } = mutation
  if (!current) throw new Error('目标资产已被删除')
  const lastWrite = selectRow(db, ASSET_WRITES, { entity_type: entityType, entity_id: entityId })
  if (lastWrite ? lastWrite.job_id !== baseline.jobId : !baseline.adoptUnowned)
    throw new Error('目标资产不属于当前任务')
  if (assetRowSha(entityType, current) !== baseline.sha) throw new Error('目标资产已被修改')
}

/** A field for which the tables have no column. */
const removalsOf = ({ extra_json }: Row): WithRemovals => ({
  removedLabels: trimmedList(asRecord(parseJson(extra_json)).removedLabels),
})

/** The stored tags and the card's. A character has one form. */
function unitedTags(current: Row, labels: unknown): CharacterTag[] {
  const found = withoutRemoved(removalsOf(current), characterTagLabels(normalizeCharacterTags(labels)))
  const tags = [...normalizeCharacterTags(parseJson(current.tags_json)), ...normalizeCharacterTags(found)]
  const form = tags.find(({ label }) => isFormTag(label))?.label
  return normalizeCharacterTags(tags.filter(({ label }) => label === form || !isFormTag(label)))
}

// A card knows only the chapters of its own job. Where else the asset appears was found by others.

function unitedTitles(stored: unknown, titles: unknown): string[] {
  return uniqueTrimmedList([...asList(stored), ...asList(titles)])
}

function unitedEvidence(stored: unknown, found: unknown): UnknownRecord[] {
  const passageOf = ({ chapterTitle, snippet }: UnknownRecord) => JSON.stringify([chapterTitle, snippet])
  return uniqueBy([...recordList(stored), ...recordList(found)], passageOf)
}

function mergedProfile(stored: unknown, profile: unknown, titles: string[], isRepair: boolean): UnknownRecord {
  const [held, given] = [asRecord(parseJson(stored)), asRecord(profile)]
  if (isRepair) return { ...held, ...given }
  return {
    ...given,
    ...held,
    importance: held.importance ?? given.importance,
    ageProfile: hasMeaningfulCharacterAgeProfile(held.ageProfile) ? held.ageProfile : given.ageProfile,
    sourceEvidence: unitedEvidence(held.sourceEvidence, given.sourceEvidence),
    firstSeenTitle: firstSeenIn(held, given, titles),
    chapterTitles: unitedTitles(held.chapterTitles, given.chapterTitles),
  }
}

function characterColumns(card: AssetMutationPayload, titles: string[], current: Row = {}, isRepair = false): Row {
  return {
    role: card.role,
    appearance_description: card.appearanceDescription,
    asset_kind: card.assetKind && normalizeCharacterAssetKind(card.assetKind),
    tags_json: JSON.stringify(unitedTags(current, card.tags)),
    character_profile_json: JSON.stringify(
      mergedProfile(current.character_profile_json, card.profile, titles, isRepair),
    ),
  }
}

function sceneColumns(card: AssetMutationPayload, titles: string[], current: Row = {}): Row {
  const held = { firstSeenTitle: current.first_seen_title, chapterTitles: parseJson(current.chapter_titles_json) }
  const found = card.evidence.map((entry) => ({ ...entry, snippet: entry.quote }))
  return {
    type: card.type,
    visual_description: card.visualDescription,
    importance: card.importance,
    evidence_json: JSON.stringify(unitedEvidence(parseJson(current.evidence_json), found)),
    chapter_titles_json: JSON.stringify(unitedTitles(held.chapterTitles, card.chapterTitles)),
    first_seen_title: firstSeenIn(held, { firstSeenTitle: card.chapterTitles[0] }, titles),
    updated_at: nowIso(),
    created_at: current.created_at ?? nowIso(),
  }
}

function propColumns(card: AssetMutationPayload, titles: string[], current: Row = {}): Row {
  return {
    ...sceneColumns(card, titles, current),
    aliases_json: JSON.stringify(
      uniqueTrimmedList([
        ...asList(parseJson(current.aliases_json)),
        ...withoutRemoved(removalsOf(current), trimmedList(card.aliases)),
      ]),
    ),
    story_function: card.storyFunction,
    current_state: card.currentState,
  }
}

function tiedExtra(
  held: WithTitledChapters,
  { chapterTitles }: AssetMutationPayload,
  chapters: Parameters<typeof tyingCardsTo>[0],
) {
  const found = tyingCardsTo(chapters)({ ...held, chapterTitles })
  const ties = [found, held].flatMap(({ titledChapters = [] }) => titledChapters)
  return JSON.stringify({ ...held, titledChapters: uniqueBy(ties, ({ title }) => title) })
}

const COLUMNS_OF = { character: characterColumns, scene_location: sceneColumns, prop_item: propColumns }

/** What the author says with a word. All else is text, or a list that a card adds to. */
const WORDS = ['name', 'role', 'asset_kind', 'type', 'importance']
const UNSET_TYPES = ['场景', '道具']

const isSet = (word: unknown) => !isStandIn(word) && !UNSET_TYPES.includes(cellText(word))
const filledDescription = (held: string, found = '') => (isStandIn(held) ? found : completedDossier(held, found))

/**
 * One step of a batch, inside its transaction. A card fills what is blank in an asset, and what stands there stays; only a
 * repair replaces and clears.
 */
export function applyAssetMutation(db: SqliteDatabase, mutation: AssetMutation, baseline?: AssetRepairBaseline): void {
  const { entityType, entityId, projectId, payload } = mutation
  const table = ASSET_TABLES[entityType]
  const current = readAssetRow(db, entityType, projectId, entityId)
  if (baseline) assertRepairable(db, mutation, current, baseline)

  const chapters = statement(db, 'SELECT id, title FROM chapters WHERE project_id = ? ORDER BY sort_order')
    .all(projectId)
    .map(({ id, title }) => ({ id: cellText(id), title: cellText(title) }))
  const titles = trimmedList(chapters.map(({ title }) => title))
  const columns = {
    name: payload.name,
    description: baseline
      ? payload.description
      : filledDescription(cellText(current?.description), payload.description),
    ...COLUMNS_OF[entityType](payload, titles, current, baseline !== undefined),
    extra_json: tiedExtra(asRecord(parseJson(current?.extra_json)), payload, chapters),
  }
  const isGiven = (column: string, value: unknown) =>
    value !== undefined && (baseline || (value !== '' && !(WORDS.includes(column) && isSet(current?.[column]))))
  const given = Object.entries(columns).filter(([column, value]) => isGiven(column, value))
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

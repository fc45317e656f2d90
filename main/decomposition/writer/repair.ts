// Brings the assets that a completed job wrote into the present form of a card. What the author changed stays.
import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { sceneNeedsFamilyLink } from '@main/workspace/handoff/family-link'
import { assetRowSha, normalizeAssetRow, readAssetRow } from '@main/workspace/handoff/fingerprint'
import { applyWorkspaceMutationBatch } from '@main/workspace/mutations/apply-batch'
import type { Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { isFormTag } from '@shared/characters/form'
import { normalizeAssetCard } from '@shared/decomposition/cards'
import type { AssetCard, AssetRepairResult, JobHead } from '@shared/decomposition/types'
import { byTopic } from '@shared/decomposition/units'
import type { AssetMutationPayload } from '@shared/mutations/types'
import { asList, asRecord, isSameValue, parseJson, trimmedList, type UnknownRecord } from '@shared/values'
import { assetUpsert, cardPayload, ENTITY_TYPE } from './card-payload'

function isChangedByAuthor(held: UnknownRecord, stored: AssetCard, card: AssetCard): boolean {
  if (held.name !== stored.name || ![stored.description, card.description].includes(String(held.description)))
    return true
  return card.topic === 'characters' && (held.assetKind !== card.assetKind || held.role !== card.role)
}

function repairedCharacter(held: UnknownRecord, fresh: AssetMutationPayload): Partial<AssetMutationPayload> {
  const { importance: _importance, ...given } = asRecord(fresh.profile)
  const profile = { ...given, ...asRecord(held.profile) }
  for (const key of ['sourceEvidence', 'chapterTitles', 'firstSeenTitle']) {
    if (!profile[key] || isSameValue(profile[key], [])) profile[key] = given[key]
  }
  const tags = trimmedList(held.tags)
  return { profile, tags: tags.some(isFormTag) ? tags : [...tags, ...trimmedList(fresh.tags).filter(isFormTag)] }
}

/** Earlier versions copied these texts of a card into fields that are the author's own now. */
function copiedTexts(stored: AssetCard): Record<string, string> {
  if (stored.topic === 'characters') return { appearanceDescription: stored.appearance }
  if (stored.topic === 'scenes') return { visualDescription: stored.visualDescription }
  const { physicalIdentity, storyFunction, currentState } = stored
  return { visualDescription: physicalIdentity, storyFunction, currentState }
}

/** Nothing when the asset is as it should be. A field that the payload leaves out stays as it is. */
function repairPayload(db: SqliteDatabase, job: JobHead, row: Row, stored: AssetCard, card: AssetCard) {
  const held = normalizeAssetRow(ENTITY_TYPE[card.topic], row)
  const fresh = cardPayload(card)
  const cleared = Object.entries(copiedTexts(stored)).flatMap(([key, text]) => (held[key] === text ? [[key, '']] : []))
  const fields: Partial<AssetMutationPayload> = {
    description: card.description,
    ...Object.fromEntries(cleared),
    ...(card.topic === 'characters' && repairedCharacter(held, fresh)),
  }
  const needsLink = sceneNeedsFamilyLink(db, job.projectId, row, fresh.familyName ?? '')
  if (!needsLink && isSameValue({ ...held, ...fields }, held)) return undefined
  const evidence = asList(parseJson(row.evidence_json)).length > 0 ? [] : card.evidence
  return {
    ...fields,
    name: card.name,
    evidence,
    chapterTitles: [],
    familyName: needsLink ? fresh.familyName : undefined,
  }
}

export function repairCards(db: SqliteDatabase, job: JobHead, cards: readonly AssetCard[]): AssetRepairResult {
  const result: AssetRepairResult = { ids: byTopic(() => []), skipped: 0 }
  const lastWrite = statement(
    db,
    'SELECT job_id FROM decomposition_asset_writes WHERE entity_type = ? AND entity_id = ?',
  )
  for (const stored of cards) {
    const { topic, id } = stored
    const entityType = ENTITY_TYPE[topic]
    const row = readAssetRow(db, entityType, job.projectId, id)
    const writtenBy = lastWrite.get(entityType, id)?.job_id
    if (!row || (writtenBy && writtenBy !== job.id)) continue

    const card = normalizeAssetCard(topic, stored, stored.topic === 'characters' ? stored : {})
    if (isChangedByAuthor(normalizeAssetRow(entityType, row), stored, card)) {
      result.skipped++
      continue
    }
    const payload = repairPayload(db, job, row, stored, card)
    if (!payload) continue
    const beforeSha = assetRowSha(entityType, row)
    const mutationId = `ldrepair_${hashPayload({ job: job.id, entityType, id, beforeSha, payload })}`
    const mutation = assetUpsert(job, { mutationId, entityType, entityId: id, payload })
    const baseline = { sha: beforeSha, jobId: job.id, adoptUnowned: !writtenBy }
    applyWorkspaceMutationBatch(db, [mutation], { assetRepairBaselines: new Map([[`${entityType}:${id}`, baseline]]) })
    result.ids[topic].push(id)
  }
  return result
}

import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { formTag, isFormTag } from '@shared/characters/form'
import { IMPORTANCE_TAGS } from '@shared/characters/tags'
import type { AssetCard, AssetTopic } from '@shared/decomposition/types'
import type { AssetEntityType, AssetMutation, AssetMutationPayload } from '@shared/mutations/types'
import { nowIso, uniqueTrimmedList } from '@shared/values'

export const ENTITY_TYPE: Record<AssetTopic, AssetEntityType> = {
  characters: 'character',
  scenes: 'scene_location',
  props: 'prop_item',
}

export function cardPayload(card: AssetCard): AssetMutationPayload {
  const { name, description, evidence } = card
  const chapterTitles = uniqueTrimmedList([
    ...(card.chapterTitles ?? []),
    ...evidence.map(({ chapterTitle }) => chapterTitle),
  ])
  const common = { name, description, evidence, chapterTitles }
  if (card.topic === 'characters') {
    const { role, age, lifeStage, form, assetKind, importance } = card
    const profile = {
      importance,
      ...(age && { ageProfile: normalizeCharacterAgeProfile({ ageDescription: age, lifeStage, basis: 'inferred' }) }),
      sourceEvidence: evidence
        .filter(({ chapterTitle, quote }) => chapterTitle && quote)
        .map(({ chapterTitle, quote }) => ({ chapterTitle, snippet: quote })),
      firstSeenTitle: chapterTitles[0] ?? '',
      chapterTitles,
    }
    const tags = uniqueTrimmedList([
      ...card.tags.filter((tag) => !isFormTag(tag)),
      ...(form === 'unknown' ? [] : [formTag(form)]),
      IMPORTANCE_TAGS[importance],
    ])
    return { ...common, role, appearanceDescription: '', tags, profile, assetKind }
  }
  const drawn = { ...common, type: card.type, visualDescription: '', importance: card.importance }
  if (card.topic === 'scenes') return { ...drawn, familyName: card.family?.trim() || undefined }
  return { ...drawn, aliases: card.aliases, storyFunction: '', currentState: '' }
}

export function assetUpsert(
  job: { id: string; projectId: string },
  fields: Pick<AssetMutation, 'mutationId' | 'entityType' | 'entityId' | 'payload'>,
): AssetMutation {
  return { schemaVersion: 1, projectId: job.projectId, jobId: job.id, op: 'upsert', createdAt: nowIso(), ...fields }
}

import { normalizeCharacter, normalizeRelationship } from '@shared/adaptation/characters'
import { normalizePlotCardCandidate } from '@shared/adaptation/plot-cards'
import { createAdaptationRun } from '@shared/adaptation/run'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { normalizeStageCandidate } from '@shared/adaptation/stages'
import { withStageStates } from './steps/stage-states'

type Lists = Partial<Record<'stages' | 'plotCards' | 'characters' | 'relationships', object[]>>

/** A run with these records; what they leave out is filled in. */
export function aRun(
  { stages = [], plotCards = [], characters = [], relationships = [] }: Lists = {},
  members: Partial<AdaptationRun> = {},
): AdaptationRun {
  const created = createAdaptationRun({ id: 'run', referenceWorkId: 'w', sourceTitle: '灯船', sourceContentHash: 'h' })
  const run = withStageStates(created, { lead: 'confirmed' })
  const normalizedStages = stages.map(normalizeStageCandidate)
  return {
    ...run,
    stages: normalizedStages,
    plotCards: plotCards.map((card, at) => normalizePlotCardCandidate(card, at, normalizedStages)),
    characters: characters.map(normalizeCharacter),
    relationships: relationships.map(normalizeRelationship),
    ...members,
  }
}

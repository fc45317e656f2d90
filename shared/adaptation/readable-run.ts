// Runs also come from older studios and from other people.
import { selectedCardIdsOf } from './card-passes'
import { normalizeCharacter, normalizeRelationship } from './characters'
import { confirmedCard, normalizePlotCardCandidate } from './plot-cards'
import { normalizeAdaptationRun } from './run'
import type { AdaptationRun } from './run-types'
import { normalizeStageCandidate } from './stages'
import { normalizeBookUnderstanding, normalizeToneProfile } from './tone'

/** As pages hold a run, with all that they read of its records. */
export function readableRun(stored: AdaptationRun): AdaptationRun {
  const run = normalizeAdaptationRun(stored)
  const stages = run.stages.map(normalizeStageCandidate)
  // Older studios left those that were confirmed as they are among the candidates.
  const isConfirmed = run.stageStates.some(({ id, status }) => id === 'plot-cards' && status === 'confirmed')
  const plotCards = run.plotCards
    .map((card, at) => normalizePlotCardCandidate(card, at, stages))
    .map((card) => (isConfirmed && card.status === 'candidate' ? confirmedCard(card) : card))
  return {
    ...run,
    stages,
    plotCards,
    toneProfile: normalizeToneProfile(run.toneProfile) ?? null,
    bookUnderstanding: normalizeBookUnderstanding(run.bookUnderstanding) ?? null,
    characters: run.characters.map(normalizeCharacter),
    relationships: run.relationships.map(normalizeRelationship),
    selectedCardIds: selectedCardIdsOf(plotCards),
  }
}

// Runs also come from older studios and from other people.
import { selectedCardIdsOf } from './card-passes'
import { normalizeCharacter, normalizeRelationship } from './characters'
import { normalizePlotCardCandidate } from './plot-cards'
import { normalizeAdaptationRun } from './run'
import type { AdaptationRun } from './run-types'
import { normalizeStageCandidate } from './stages'
import { normalizeBookUnderstanding, normalizeToneProfile } from './tone'

/** As pages hold a run, with all that they read of its records. */
export function readableRun(stored: AdaptationRun): AdaptationRun {
  const run = normalizeAdaptationRun(stored)
  const stages = run.stages.map(normalizeStageCandidate)
  const plotCards = run.plotCards.map((card, at) => normalizePlotCardCandidate(card, at, stages))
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

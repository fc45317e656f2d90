import { platformApi } from '@renderer/platform/api'
import { selectedCardIdsOf } from '@shared/adaptation/card-passes'
import { normalizeCharacter, normalizeRelationship } from '@shared/adaptation/characters'
import { normalizePlotCardCandidate } from '@shared/adaptation/plot-cards'
import { normalizeAdaptationRun } from '@shared/adaptation/run'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { normalizeStageCandidate } from '@shared/adaptation/stages'
import { normalizeBookUnderstanding, normalizeToneProfile } from '@shared/adaptation/tone'

/** Runs also come from older studios and from other people. */
function readable(stored: AdaptationRun): AdaptationRun {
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

/** The run of the work that was changed last. */
export async function readLatestRun(
  referenceWorkId: string,
  othersFinished: () => Promise<void>,
): Promise<AdaptationRun | undefined> {
  await othersFinished()
  const answer = await platformApi.listAdaptationRuns({ referenceWorkId })
  if (!answer.success) throw new Error(answer.error || '读取改编拆书记录失败')
  const [latest] = answer.result
  return latest && readable(latest)
}

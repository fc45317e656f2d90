import { platformApi } from '@renderer/platform/api'
import { selectedCardIdsOf } from '@shared/adaptation/card-passes'
import { normalizeCharacter, normalizeRelationship } from '@shared/adaptation/characters'
import { normalizePlotCardCandidate } from '@shared/adaptation/plot-cards'
import { normalizeAdaptationRun } from '@shared/adaptation/run'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { normalizeStageCandidate } from '@shared/adaptation/stages'
import { normalizeBookUnderstanding, normalizeToneProfile } from '@shared/adaptation/tone'
import type { AdaptationSession } from './session'
import type { EarlierRun } from './types'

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

/** As they are stored, the last changed first. */
async function readRuns(referenceWorkId: string, othersFinished: () => Promise<void>): Promise<AdaptationRun[]> {
  await othersFinished()
  const answer = await platformApi.listAdaptationRuns({ referenceWorkId })
  if (!answer.success) throw new Error(answer.error || '读取改编拆书记录失败')
  return answer.result
}

/** By default the run of the work that was changed last. */
export async function readRun(
  { referenceWorkId, othersFinished, noteStored }: AdaptationSession,
  runId?: string,
): Promise<AdaptationRun | undefined> {
  const runs = await readRuns(referenceWorkId, othersFinished)
  const found = runId ? runs.find(({ id }) => id === runId) : runs[0]
  if (!found) return undefined
  const run = readable(found)
  noteStored(run)
  return run
}

/** What the author has besides the open run. */
export async function readEarlierRuns({
  referenceWorkId,
  othersFinished,
  run,
}: AdaptationSession): Promise<EarlierRun[]> {
  const runs = await readRuns(referenceWorkId, othersFinished)
  return runs
    .filter(({ id }) => id !== run.value?.id)
    .map(({ id, leadSelection, plotCards, updatedAt }) => ({
      id,
      leadName: leadSelection?.name ?? '',
      cardCount: plotCards.length,
      updatedAt,
    }))
}

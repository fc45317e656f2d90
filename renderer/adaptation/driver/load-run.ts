import { platformApi } from '@renderer/platform/api'
import { readableRun } from '@shared/adaptation/readable-run'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import type { AdaptationSession } from './session'
import type { EarlierRun } from './types'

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
  const run = readableRun(found)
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

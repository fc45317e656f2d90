// Taking the result of a background job into the run that asked for it.
import { takePlotCards } from '@shared/adaptation/card-passes'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { asList, asRecord } from '@shared/values'
import { takeCard, withEndedCard, withEndedCardPass } from '../../steps/cards'
import { takeCharacters } from '../../steps/characters'
import { isPartialAiResult } from '../../steps/partial'
import { takeStage, takeStages, takeTone } from '../../steps/stages'
import { chapterPositions } from './chapter-positions'

/** `data` is the job's result. Fails when it holds nothing of what was asked for. */
export function takeJobResult(run: AdaptationRun, { configuration }: LongTextJobSummary, data: unknown): AdaptationRun {
  const { toNumbers, withNumbers } = chapterPositions(run.sourceChapters)
  const result = asRecord(toNumbers(asRecord(data).analysis))
  const { longTextTask: task, longTextTargetId: targetId } = run

  if (task === 'cards' && targetId) {
    return withEndedCard(takeCard(run, targetId, result, withNumbers(asRecord(configuration.focusCard))))
  }
  if (task === 'cards') {
    const taken = takePlotCards(run, asList(result.cards), run.longTextOnlyGaps === true)
    return withEndedCardPass(taken, isPartialAiResult(result))
  }
  if (task === 'characters') return takeCharacters(run, result)
  if (task === 'tone') return takeTone(run, result)
  if (targetId) return takeStage(run, targetId, result, withNumbers(asRecord(configuration.focusStage)))
  const isEdited = (run.longTextEditRevision ?? 0) > (run.longTextRequestedEditRevision ?? 0)
  return takeStages(run, result, isEdited)
}

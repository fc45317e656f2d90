// A few chapters read by one agent, which hands them in one by one. What is saved is never sent again.
import { assetExtractionTypes } from '@shared/extraction/types'
import type { ReadingBatch } from '@shared/long-text-decomposition/reading/card'
import {
  buildSimpleAssetReadingPrompt,
  materializeSimpleAssetReading,
  simpleAssetReadingSchema,
} from '@shared/long-text-decomposition/reading/simple'
import type { LongTextChunk, LongTextJobSummary, LongTextUnitInput } from '@shared/long-text-decomposition/records'
import { asRecord, isSameValue, recordList } from '@shared/values'
import type { Submission } from '../../agent/request'
import type { LongTextReadingPart } from '../../store/api'
import { type Attempt, asPersistenceFailure } from '../attempt'
import { allUnits, readingScopeOf } from '../saved'

interface Checkpoint {
  id: string
  chunks: LongTextChunk[]
  /** Those of earlier attempts. */
  parts: LongTextReadingPart[]
}

/** A search for one asset keeps nothing of the other kinds. */
export function materializeForGoals(job: LongTextJobSummary, answer: unknown, chunks: LongTextChunk[]): ReadingBatch {
  const batch = materializeSimpleAssetReading(answer, chunks, readingScopeOf(job))
  if (!job.configuration.targetedAsset) return batch
  const emptied = Object.fromEntries(
    assetExtractionTypes.filter((topic) => !job.goals.includes(topic)).map((topic) => [topic, []]),
  )
  return { ...batch, cards: batch.cards.map((card) => ({ ...card, ...emptied })) }
}

function joinParts(parts: readonly unknown[], chunkId: string | undefined) {
  const cards = parts.flatMap((part) => recordList(asRecord(part).cards))
  const lists = assetExtractionTypes.map((topic) => [topic, cards.flatMap((card) => recordList(card[topic]))])
  return { cards: [{ chunkId, ...Object.fromEntries(lists) }] }
}

function submissionRules(
  checkpoints: Checkpoint[],
  { chaptersPerSubmission, maxAssetsPerPart }: LongTextUnitInput = {},
) {
  const describe = ({ stagedPartId, cards }: LongTextReadingPart) => ({
    partId: stagedPartId,
    names: recordList(cards).flatMap((card) =>
      assetExtractionTypes.flatMap((topic) => recordList(card[topic]).map(({ name }) => name)),
    ),
  })
  const units = checkpoints.map(({ id, chunks, parts }) => ({
    unitId: id,
    chunkId: chunks[0]?.id,
    ...(parts.length > 0 && { stagedParts: parts.map(describe) }),
  }))
  return [
    `【分章提交】${JSON.stringify({ checkpoints: units, chaptersPerSubmission, maxAssetsPerPart })}`,
    '每个unitId单独成项，data.cards只含对应chunkId的一张卡；一次调用至多提交chaptersPerSubmission章。',
    maxAssetsPerPart ? '每段至多maxAssetsPerPart项资产，其余用partId分段续交，不得删减。' : '',
    units.some((unit) => unit.stagedParts) ? 'stagedParts已暂存，不要重写；用新的partId补交其余资产并收尾。' : '',
  ].filter(Boolean)
}

export async function runReadingBlock(attempt: Attempt, blockChunks: LongTextChunk[]): Promise<void> {
  const { job, unit, access, fence } = attempt
  const { store } = attempt.context
  const readParts = (checkpointId: string) => store('getReadingParts', { ...access, checkpointId })

  const checkpoints: Checkpoint[] = []
  for (const { id, status, chunkIds } of await allUnits(store, access, unit.id)) {
    if (status === 'done') continue
    checkpoints.push({
      id,
      chunks: blockChunks.filter((chunk) => chunkIds.includes(chunk.id)),
      parts: await readParts(id),
    })
  }

  const submit: Submission['submit'] = async (checkpointId, data, part) => {
    const chunks = checkpoints.find(({ id }) => id === checkpointId)?.chunks
    if (!chunks) throw new Error('检查点不属于本阅读块')
    materializeSimpleAssetReading(data, chunks, readingScopeOf(job))
    const staged = await readParts(checkpointId).catch(asPersistenceFailure)
    // The store would refuse it too, but this is the model's mistake, and it can mend it.
    if (staged.some(({ stagedPartId, ...earlier }) => stagedPartId === part?.id && !isSameValue(earlier, data))) {
      throw new Error('已暂存分段不可覆盖，请用新编号补交')
    }
    const parts = part
      ? await store('stageReadingPart', { ...fence, checkpointId, partId: part.id, data }).catch(asPersistenceFailure)
      : [...staged, data]
    if (part) attempt.facts.hasSavedSomething = true
    if (part?.more) return false

    const batch = materializeForGoals(job, joinParts(parts, chunks[0]?.id), chunks)
    await store('saveReadingCheckpoint', { ...fence, checkpointId, data: batch }).catch(asPersistenceFailure)
    attempt.facts.hasSavedSomething = true
    await attempt.reportProgress().catch(asPersistenceFailure)
    return true
  }

  const { system, user } = buildSimpleAssetReadingPrompt(
    checkpoints.flatMap(({ chunks }) => chunks),
    job.configuration,
  )
  const completed = await attempt.runAgent(
    { system, user: [user, ...submissionRules(checkpoints, unit.input)].join('\n') },
    { schema: simpleAssetReadingSchema, pending: checkpoints.map(({ id }) => id), acceptsParts: true, submit },
  )
  await attempt.save({ type: 'reading-block', completed })
}

import { bookTitleOf } from '@shared/long-text-decomposition/book-title'
import {
  buildAssetReadingBatchPrompt,
  compactAssetReadingBatchSchema,
  materializeAssetReadingBatch,
} from '@shared/long-text-decomposition/reading/batch'
import { readingCardWireSchema } from '@shared/long-text-decomposition/reading/card'
import { analyzeReadingCoverage } from '@shared/long-text-decomposition/reading/coverage'
import { buildReadingPrompt } from '@shared/long-text-decomposition/reading/prompt'
import { buildSimpleAssetReadingPrompt, simpleAssetReadingSchema } from '@shared/long-text-decomposition/reading/simple'
import { materializeReadingCard } from '@shared/long-text-decomposition/reading/validate'
import type { LongTextChunk } from '@shared/long-text-decomposition/records'
import { SIMPLE_ASSET_PROMPT_VERSION } from '@shared/long-text-decomposition/vocabulary'
import type { Attempt, ModelTask } from '../attempt'
import { allUnits, readingCards, readingScopeOf, readResults, readUnitChunks, resultIdsOf } from '../saved'
import { materializeForGoals, runReadingBlock } from './reading-block'

async function readingTask({ job, context }: Attempt, chunks: LongTextChunk[]): Promise<ModelTask> {
  const { configuration, title } = job
  const method = job.models.reading.promptVersion
  if (method === SIMPLE_ASSET_PROMPT_VERSION) {
    return {
      prompt: buildSimpleAssetReadingPrompt(chunks, configuration),
      schema: simpleAssetReadingSchema,
      toResult: (answer) => materializeForGoals(job, answer, chunks),
    }
  }
  const scope = readingScopeOf(job)
  const skills = await context.loadSkills({ job, topic: 'reading', context: configuration })
  const options = { title: bookTitleOf(configuration) || title, context: configuration, skills }
  if (method.startsWith('asset-reading-')) {
    return {
      prompt: buildAssetReadingBatchPrompt(chunks, options),
      schema: compactAssetReadingBatchSchema,
      toResult: (answer) => materializeAssetReadingBatch(answer, chunks, scope),
    }
  }
  const [chunk] = chunks
  if (!chunk || chunks.length > 1) throw new Error('阅读单元必须恰好包含一个原文分片')
  return {
    prompt: buildReadingPrompt(chunk, options),
    schema: readingCardWireSchema,
    toResult: (answer) => materializeReadingCard(answer, chunk, scope),
  }
}

export async function runReading(attempt: Attempt): Promise<void> {
  const { context, access, unit } = attempt
  const chunks = await readUnitChunks(context.store, access, unit.id)
  return unit.input?.tansyBlock
    ? runReadingBlock(attempt, chunks)
    : attempt.askAndSave(await readingTask(attempt, chunks))
}

/** What had to be read is what the reading units name now: a dense chunk may have been halved on the way. */
export async function runCoverage({ context: { store }, access, save }: Attempt): Promise<void> {
  const units = (await allUnits(store, access)).filter(({ kind }) => kind === 'reading')
  const expected = new Map<string, LongTextChunk>()
  for (const { id, chunkIds } of units) {
    if (chunkIds.every((chunkId) => expected.has(chunkId))) continue
    for (const chunk of await readUnitChunks(store, access, id)) expected.set(chunk.id, chunk)
  }
  const cards = readingCards(await readResults(store, access, resultIdsOf(units)))
  const receipt = analyzeReadingCoverage(cards, [...expected.values()])
  if (receipt.isComplete) return save(receipt)
  const { missingChunkIds, invalidChunkIds } = receipt
  throw new Error(`阅读范围不完整：${missingChunkIds.length} 个分片未读，${invalidChunkIds.length} 张阅读卡无效`)
}

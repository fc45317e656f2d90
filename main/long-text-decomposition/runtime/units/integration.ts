import type { AssetExtractionType } from '@shared/extraction/types'
import { assetExtractionTypes } from '@shared/extraction/types'
import { simpleAssetIntegrationSchema } from '@shared/long-text-decomposition/assets/answer'
import {
  collectAssetBatches,
  materializeAssetReadBatch,
  mergeAssetBatches,
  readAssetBatches,
} from '@shared/long-text-decomposition/assets/batches'
import { materializeSimpleAssetIntegration } from '@shared/long-text-decomposition/assets/integrate'
import { buildAssetMergePrompt, buildSimpleAssetIntegrationPrompt } from '@shared/long-text-decomposition/assets/prompt'
import { buildIntegrationPrompt } from '@shared/long-text-decomposition/integration/prompt'
import { materializeIntegrationResult } from '@shared/long-text-decomposition/integration/result'
import { getIntegrationWireSchema, type IntegrationTopic } from '@shared/long-text-decomposition/integration/topics'
import type { LongTextResultRecord } from '@shared/long-text-decomposition/records'
import { isTansyWorkflow, SIMPLE_ASSET_PROMPT_VERSION } from '@shared/long-text-decomposition/vocabulary'
import { asRecord, isOneOf, trimmedList } from '@shared/values'
import type { Attempt } from '../attempt'
import { assetPromptFits } from '../budget'
import { finalRegistry, integrationContextOf, readingCards, readUnitResults } from '../saved'

function integrateSimpleCards(attempt: Attempt, topic: AssetExtractionType, results: LongTextResultRecord[]) {
  const { job, unit } = attempt
  const [cards, registry, context] = [readingCards(results), finalRegistry(results), integrationContextOf(job)]
  const isStrict = isTansyWorkflow(job.configuration)
  const schema = simpleAssetIntegrationSchema
  const { mode, observationIds } = asRecord(unit.input?.assetBatch)

  if (mode === 'collect') {
    return attempt.save(collectAssetBatches(topic, readAssetBatches(results, topic), cards, registry, isStrict))
  }
  if (mode === 'merge') {
    const batches = readAssetBatches(results, topic)
    const prompt = buildAssetMergePrompt(topic, batches, context, registry)
    const toResult = (answer: unknown) => mergeAssetBatches(answer, topic, batches, registry, isStrict)
    return assetPromptFits(attempt.model, prompt)
      ? attempt.askAndSave({ prompt, schema, toResult })
      : attempt.save(toResult(undefined))
  }
  const selected = mode === 'read' ? trimmedList(observationIds) : undefined
  return attempt.askAndSave({
    prompt: buildSimpleAssetIntegrationPrompt(topic, cards, registry, context, selected),
    schema,
    toResult: (answer) =>
      selected
        ? materializeAssetReadBatch(answer, topic, cards, registry, selected, isStrict)
        : materializeSimpleAssetIntegration(answer, topic, cards, registry, isStrict),
  })
}

async function integrateTopic(attempt: Attempt, topic: IntegrationTopic, results: LongTextResultRecord[]) {
  const { job, model } = attempt
  const context = job.configuration
  const registry = finalRegistry(results)
  const schema = getIntegrationWireSchema(topic)
  const { prompt, ...shown } = buildIntegrationPrompt({
    topic,
    cards: readingCards(results),
    registry,
    context,
    model,
    skills: await attempt.context.loadSkills({ job, topic, context }),
    fits: (candidate) => attempt.fits(candidate, schema),
  })
  const toResult = (answer: unknown) => materializeIntegrationResult(answer, { topic, registry, context, ...shown })
  return attempt.askAndSave({ prompt, schema, toResult })
}

export async function runIntegration(attempt: Attempt): Promise<void> {
  const { job, unit } = attempt
  const topic = unit.input?.topic
  const results = await readUnitResults(attempt.context.store, attempt.access, unit)
  return job.models.reading.promptVersion === SIMPLE_ASSET_PROMPT_VERSION && isOneOf(topic, assetExtractionTypes)
    ? integrateSimpleCards(attempt, topic, results)
    : integrateTopic(attempt, topic as IntegrationTopic, results)
}

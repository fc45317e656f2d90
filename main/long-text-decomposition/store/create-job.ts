import { assetExtractionTypes } from '@shared/extraction/types'
import { json } from '@shared/long-text-decomposition/encoding'
import { assertIntegrationCanFit } from '@shared/long-text-decomposition/integration/capacity'
import { modelSnapshot, noSecrets } from '@shared/long-text-decomposition/model-snapshot'
import type { LongTextConfiguration, LongTextModels } from '@shared/long-text-decomposition/records'
import { locateTargetedAssetSource, parseTargetedAssetRequest } from '@shared/long-text-decomposition/targeted-asset'
import {
  isTansyWorkflow,
  LONG_TEXT_GOALS,
  SIMPLE_ASSET_PROMPT_VERSION,
} from '@shared/long-text-decomposition/vocabulary'
import { asText, isOneOf, nowIso } from '@shared/values'
import { hash } from '../hash'
import type { LongTextJobDefinition } from './api'
import { MAX_CONFIGURATION_BYTES, newId, scopeKey, text } from './checks'
import type { Store } from './context'
import { checkedChunking, planReading, readsInBatches } from './reading-plan'
import { summary } from './records'
import { reuseReadingResults } from './reuse'
import { findJob } from './rows'
import { checkChapters, storeChunk, storeSource } from './source'
import { insertUnits } from './units'

/** Kept free for what later operations add to the configuration. */
const CONFIGURATION_UPDATE_RESERVE = 64 * 1024
/** The simple reading knows nothing of the project's assets. */
const PROJECT_CATALOGS = ['knownPropCatalog', 'sourceSceneFamilies', 'sourceSceneLocations', 'visualStyleProfile']

function frozenConfiguration(given: LongTextConfiguration | undefined, models: LongTextModels): LongTextConfiguration {
  noSecrets(given)
  const configuration = { ...given }
  if (isTansyWorkflow(configuration)) configuration.sourceVolumeVersion = 1
  if (models.reading.promptVersion === SIMPLE_ASSET_PROMPT_VERSION) {
    for (const key of PROJECT_CATALOGS) delete configuration[key]
  }
  return configuration
}

/** The chapters of a gap fill; every other job reads all. */
function targetedChapters({ configuration, goals, models, source }: LongTextJobDefinition): Set<string> | undefined {
  if (!configuration?.targetedAsset) return undefined
  const request = parseTargetedAssetRequest(configuration.targetedAsset)
  const hasOneAssetGoal = new Set(goals).size === 1 && isOneOf(goals[0], assetExtractionTypes)
  if (!hasOneAssetGoal || models.reading.promptVersion !== SIMPLE_ASSET_PROMPT_VERSION) {
    throw new Error('定向补漏须选择一种资产并使用当前提取机制')
  }
  const { chapterIds } = locateTargetedAssetSource(source.chapters, request)
  if (!chapterIds.length) throw new Error('正文未找到该名称或线索；请补充别名、限定章节，或选择全文定向查漏')
  return new Set(chapterIds)
}

export function createJob(store: Store, input: LongTextJobDefinition) {
  const { goals, maxAttempts = 3 } = input
  const projectId = text(input.projectId, '项目')
  const revision = text(input.source?.revision, '来源版本')
  const owner = scopeKey(input.scope)
  if (!Array.isArray(goals) || !goals.length || !goals.every((goal) => isOneOf(goal, LONG_TEXT_GOALS))) {
    throw new Error('产出目标无效')
  }
  const { chapters } = input.source
  checkChapters(chapters, { repeated: '章节 ID 重复', malformed: '章节正文／标题无效' })
  const chunking = checkedChunking(input.chunking)
  if (!Number.isInteger(maxAttempts) || maxAttempts < 1 || maxAttempts > 10) throw new Error('尝试上限无效')
  const models = { reading: modelSnapshot(input.models?.reading), integration: modelSnapshot(input.models.integration) }
  const configuration = { ...frozenConfiguration(input.configuration, models), chunking }
  const selected = targetedChapters(input)
  const configJson = json(configuration, MAX_CONFIGURATION_BYTES - CONFIGURATION_UPDATE_RESERVE, '任务配置')

  const plan = planReading(chapters, models.reading, configuration, ({ chapterId }) => selected?.has(chapterId) ?? true)
  if (!plan.units.length) throw new Error('来源正文为空或超出上限')
  // Only the simple asset integration works in batches; every other takes the whole book in one request.
  if (models.reading.promptVersion !== SIMPLE_ASSET_PROMPT_VERSION) {
    assertIntegrationCanFit(models.integration, plan.chunks.length)
  }
  const sourceHash = hash(chapters)
  const sourceId = storeSource(store, { projectId, revision, hash: sourceHash, chapters })
  for (const chunk of plan.chunks) storeChunk(store, sourceId, chunk)

  const jobId = newId('ltd')
  const title = asText(input.title).slice(0, 2048) || '长文拆解'
  const now = nowIso()
  store.run(
    `INSERT INTO ltd_jobs VALUES (?, ?, ?, ?, 'queued', 'reading', 1, 0, 0, ?, ?, ?, ?, ?, ?, ?, NULL)`,
    jobId,
    projectId,
    sourceId,
    title,
    owner,
    json(models),
    json([...new Set(goals)]),
    configJson,
    maxAttempts,
    now,
    now,
  )
  const job = findJob(store, { projectId, jobId })
  insertUnits(store, job, plan.units)
  if (configuration.reuseReadingResults !== false && !readsInBatches(models.reading, configuration)) {
    reuseReadingResults(store, job)
  }
  store.event(job, 'job.created', { unitCount: plan.units.length, sourceHash })
  return summary(store, job)
}

// A job is frozen when it is made: its model, the versions of its prompts, and how its text is cut.
import type { AiSettingsInput } from '@shared/ai/types'
import type { CloudModelEntry, WritingMetadata } from '@shared/cloud/types'
import { fitsKnownCards } from '@shared/extraction/known-cards'
import { assetExtractionTypes } from '@shared/extraction/types'
import type { LongTextStartInput } from '@shared/long-text-decomposition/commands'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { requestOutputLimit } from '@shared/long-text-decomposition/output-budget'
import type { LongTextModels, LongTextScope } from '@shared/long-text-decomposition/records'
import { SIMPLE_ASSET_PROMPT_VERSION, TANSY_ASSET_WORKFLOW } from '@shared/long-text-decomposition/vocabulary'
import { asList, dropUndefined, isOneOf, scalarText } from '@shared/values'
import type { LongTextJobDefinition } from '../store/api'

/**
 * The prompt versions are frozen into each job and compared by assertCurrentMethod, so raising one
 * here stops older whole-book jobs from being resumed or retried.
 */
const WHOLE_BOOK_METHOD = {
  reading: { promptVersion: 'longtext-3', schemaVersion: 'longtext-wire2' },
  integration: { promptVersion: 'longtext-integration-6', schemaVersion: 'longtext-integration1' },
  readingOutputTokens: 32_000,
}
/**
 * assertCurrentMethod accepts the integration versions of asset jobs by a pattern that ends at 4.
 * A higher number here needs that pattern widened too, or new jobs could not be resumed.
 */
const ASSET_METHOD = {
  reading: { promptVersion: SIMPLE_ASSET_PROMPT_VERSION, schemaVersion: 'asset-simple1' },
  integration: { promptVersion: 'asset-simple-integration-4', schemaVersion: 'asset-simple1' },
  readingOutputTokens: 48_000,
}

type WritingEntry = CloudModelEntry & { writing: WritingMetadata }
const isWritingEntry = (entry: CloudModelEntry): entry is WritingEntry => entry.writing !== undefined

/**
 * A model asked for by label must match exactly one usable entry. Without a label the model from
 * the settings is tried, and only then the default one, unless the user chose by hand.
 */
export function selectLongTextCatalogModel(
  catalog: readonly CloudModelEntry[],
  settings: AiSettingsInput,
  requestedLabel?: string,
): WritingEntry {
  // The second match is taken only to notice ambiguity: two entries with the requested label count
  // as none.
  const [chosen, another] = catalog.filter(({ label, value }) =>
    requestedLabel ? label === requestedLabel || value === requestedLabel : value === settings.model,
  )
  if (chosen && !another && isWritingEntry(chosen)) return chosen
  if (requestedLabel) throw new Error(`模型目录中找不到唯一可用的“${requestedLabel}”`)
  const preferred = catalog.filter(isWritingEntry).find(({ writing }) => writing.isDefault)
  if (!preferred || settings.modelSelectionMode === 'manual') throw new Error('所选模型已不可用，请重新选择模型')
  return preferred
}

/**
 * Copies what the job needs from the catalogue, so later changes there do not reach it by
 * themselves. The route is the value up to its first "::", so "a::b::c" gives "a". The whole-book
 * reading versions are only a start; defineJob puts those of the chosen method over them.
 */
export function snapshotLongTextModel(
  { label, value, writing }: WritingEntry,
  { temperature }: AiSettingsInput,
): LongTextModelSnapshot {
  return dropUndefined({
    catalogId: value,
    displayName: label,
    model: value,
    route: value.replace(/::.*/s, ''),
    protocol: writing.protocol,
    systemRole: writing.systemRole,
    supportsStreaming: writing.supportsStreaming,
    contextWindow: writing.contextWindow,
    maxOutputTokens: requestOutputLimit(writing.maxTokens),
    temperature,
    family: /deepseek-v4/i.test(`${label} ${value}`) ? 'deepseek-v4' : undefined,
    ...WHOLE_BOOK_METHOD.reading,
  })
}

export function defineJob(
  input: LongTextStartInput,
  snapshot: LongTextModelSnapshot,
  scope: LongTextScope,
): LongTextJobDefinition {
  const { projectId, title, goals, chapters = [], referenceWorkId } = input
  // One goal outside the asset types makes it a whole-book job. An empty list passes as assets
  // only, because every holds for no elements.
  const isAssetsOnly = asList(goals).every((goal) => isOneOf(goal, assetExtractionTypes))
  const configuration = { ...input.configuration, ...(referenceWorkId && { referenceWorkId }) }
  if (isAssetsOnly) {
    configuration.workflowVersion = TANSY_ASSET_WORKFLOW
    // Reuse is on unless it is set to false, and full mode turns it off whatever was set.
    configuration.reuseReadingResults =
      configuration.assetExtractionMode !== 'full' && configuration.reuseReadingResults !== false
  }
  // Works on the copy made above, so the caller's input keeps its cards.
  if (!fitsKnownCards(snapshot.contextWindow)) delete configuration.knownCards
  if (configuration.assetExtractionMode === 'gap-fill' && !configuration.targetedAsset) {
    throw new Error('请在补漏中输入资产名称并先查找原文')
  }
  const method = isAssetsOnly ? ASSET_METHOD : WHOLE_BOOK_METHOD
  const effort = (key: string) => scalarText(input.configuration?.[key]) || 'high'
  return {
    projectId,
    title,
    goals,
    scope,
    source: { revision: scalarText(configuration.expectedSourceHash) || 'source-v1', chapters },
    models: {
      reading: {
        ...snapshot,
        ...method.reading,
        maxOutputTokens: Math.min(requestOutputLimit(snapshot.maxOutputTokens), method.readingOutputTokens),
        reasoningEffort: effort('readingReasoningEffort'),
      },
      integration: { ...snapshot, ...method.integration, reasoningEffort: effort('integrationReasoningEffort') },
    },
    configuration,
    maxAttempts: 3,
    chunking: { maxCharacters: 6500, overlapCharacters: 240 },
  }
}

/**
 * Called before a resume or retry, so that one job never mixes results of different methods. Asset
 * jobs may have any of four integration versions; other jobs need the current one exactly, with
 * one older reading version still accepted.
 */
export function assertCurrentMethod({ reading, integration }: LongTextModels): void {
  const isCurrent =
    reading.promptVersion === SIMPLE_ASSET_PROMPT_VERSION
      ? /^asset-simple-integration-[1-4]$/.test(integration.promptVersion)
      : [WHOLE_BOOK_METHOD.reading.promptVersion, 'asset-reading-2'].includes(reading.promptVersion) &&
        integration.promptVersion === WHOLE_BOOK_METHOD.integration.promptVersion
  if (!isCurrent) throw new Error('此轮使用旧版分析方法，请重新提取以采用当前方法')
}

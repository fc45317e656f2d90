// The phases of a job, each planned from what the earlier ones saved: reading, registry, integration, coverage.

import { assetExtractionTypes } from '@shared/extraction/types'
import { planAssetIntegrationBatches } from '@shared/long-text-decomposition/assets/plan'
import type { ModelPrompt } from '@shared/long-text-decomposition/content-errors'
import type { ReadingCard } from '@shared/long-text-decomposition/reading/card'
import type {
  LongTextJobSummary,
  LongTextResultRecord,
  LongTextUnitRecord,
  LongTextUnitSpec,
} from '@shared/long-text-decomposition/records'
import { buildEntityRegistry } from '@shared/long-text-decomposition/registry/build'
import { planTansyRegistryMerges } from '@shared/long-text-decomposition/registry/merging'
import { planTansyRegistry } from '@shared/long-text-decomposition/registry/registrar'
import {
  isTansyWorkflow,
  type LongTextPhase,
  SIMPLE_ASSET_PROMPT_VERSION,
} from '@shared/long-text-decomposition/vocabulary'
import { choice, isOneOf } from '@shared/values'
import { assetPromptFits, registrarPromptFits } from './budget'
import { accessOf, type RuntimeContext } from './context'
import {
  allPages,
  allUnits,
  finalRegistry,
  integrationContextOf,
  REGISTRY_UNIT_ID,
  readingCards,
  readingScopeOf,
  readResults,
  readUnitResults,
  resultIdsOf,
} from './saved'

const BUDGET_FAILURE = /资料包超过.*(?:上下文预算|读取预算)/s

type Job = LongTextJobSummary
type Results = readonly LongTextResultRecord[]

const hasSimpleCards = (job: Job) => job.models.reading.promptVersion === SIMPLE_ASSET_PROMPT_VERSION

/** The aliases of the target that the text itself gives. */
function quotedAliases({ goals: [goal] }: Job, cards: readonly ReadingCard[]): string[] {
  if (!isOneOf(goal, assetExtractionTypes)) return []
  const aliases = cards.flatMap((card) =>
    card[goal].flatMap(({ aliases, evidenceIds }) => {
      const cited = card.evidence.filter(({ id }) => evidenceIds.includes(id))
      return aliases.filter((alias) => cited.some(({ quote }) => quote.includes(alias)))
    }),
  )
  return [...new Set(aliases)]
}

/** It reads the results of the units that it depends on. Naming them too would be too much for one record in a long novel. */
function afterAll(units: readonly LongTextUnitRecord[], id: 'registry' | 'coverage', title: string): LongTextUnitSpec {
  return { id, kind: id, title, dependsOn: units.map((unit) => unit.id) }
}

function planTansyRegistryStep(job: Job, results: Results, hasParts: boolean): LongTextUnitSpec[] {
  const { models, configuration } = job
  const { integration: model } = models
  const { knownCards } = configuration
  const cards = readingCards(results)
  const base = buildEntityRegistry(cards, readingScopeOf(job))
  const fits = (prompt: ModelPrompt) => registrarPromptFits(model, prompt)
  return hasParts
    ? planTansyRegistryMerges(base, cards, results, fits, knownCards)
    : planTansyRegistry(base, cards, model, results, fits, knownCards)
}

const TOPIC_NAMES: Partial<Record<LongTextUnitSpec['kind'], string>> = {
  characters: '角色',
  scenes: '场景',
  props: '道具',
  adaptation: '改编',
  integration: '拆书',
}

function planIntegration(job: Job, results: Results): LongTextUnitSpec[] {
  const { goals, configuration } = job
  const topicUnit = (topic: string, kind: LongTextUnitSpec['kind']): LongTextUnitSpec => ({
    id: `integration:${topic}`,
    kind,
    title: `专题整合：${TOPIC_NAMES[kind]}`,
    modelRole: 'integration',
    dependsOn: [REGISTRY_UNIT_ID],
    resultIds: results.map(({ id }) => id),
    input: { topic },
  })
  const cards = readingCards(results)
  const fits = (prompt: ModelPrompt) => assetPromptFits(job.models.integration, prompt)
  const units = assetExtractionTypes
    .filter((topic) => goals.includes(topic))
    .flatMap((topic) => {
      const batches = hasSimpleCards(job)
        ? planAssetIntegrationBatches(topic, cards, finalRegistry(results), results, integrationContextOf(job), fits)
        : []
      return batches.length > 0 ? batches : topicUnit(topic, topic)
    })
  if (goals.includes('full-book')) units.push(topicUnit('reference', 'integration'))
  if (goals.includes('adaptation')) {
    const step = choice(configuration.adaptationTask, ['stages', 'cards', 'characters'], 'lead')
    units.push(topicUnit(`adaptation-${step}`, 'adaptation'))
  }
  return units
}

/** Every unit is done. Answers whether there is more to do. */
export async function planNext({ store, report }: RuntimeContext, job: Job, all: LongTextUnitRecord[]) {
  const access = accessOf(job)
  const units = all.filter(({ kind }) => kind !== 'coordinator')
  const isTansy = isTansyWorkflow(job.configuration)
  const readAll = () => readResults(store, access, resultIdsOf(units))

  async function add(phase: LongTextPhase, planned: LongTextUnitSpec[]): Promise<boolean> {
    report(await store('addUnits', { ...access, phase, units: planned }))
    return true
  }

  const hasRegistry = units.some(({ kind }) => kind === 'registry')
  if (!hasRegistry && job.configuration.targetedAsset) {
    const aliases = quotedAliases(job, readingCards(await readAll()))
    const widened = await store('expandTargetedReading', { ...access, aliases })
    report(widened)
    if (widened.counts.total > job.counts.total || widened.status !== 'running') return true
  }
  if (!units.some(({ id }) => id === REGISTRY_UNIT_ID)) {
    if (isTansy) return add('registry', planTansyRegistryStep(job, await readAll(), hasRegistry))
    return add('registry', [afterAll(units, REGISTRY_UNIT_ID, '全局实体身份登记')])
  }
  if (units.every(({ kind }) => kind === 'reading' || kind === 'registry')) {
    return add('integration', planIntegration(job, await readAll()))
  }
  if (units.some(({ kind }) => kind === 'coverage')) return false
  return add('coverage', [afterAll(units, 'coverage', '范围、证据与结果完整性检查')])
}

/** A topic that was too large to send is cut into batches. One whose request may have been paid for is left alone. */
export async function replanBlockedAssetIntegrations({ store, report }: RuntimeContext, job: Job): Promise<void> {
  if (!hasSimpleCards(job) || !isOneOf(job.status, ['paused', 'blocked', 'failed'])) return
  const access = accessOf(job)
  const { integrationModel, ...context } = integrationContextOf(job)
  const fits = (prompt: ModelPrompt) => assetPromptFits(integrationModel, prompt)

  for (const unit of await allUnits(store, access)) {
    const { id: unitId, kind, status, error = '' } = unit
    if (!isOneOf(kind, assetExtractionTypes) || !isOneOf(status, ['interrupted', 'failed', 'pending'])) continue
    if (!BUDGET_FAILURE.test(error)) continue
    const attempts = await allPages((paging) => store('listAttempts', { ...access, ...paging, unitId }))
    if (attempts.some(({ requestSentAt }) => requestSentAt)) continue
    const results = await readUnitResults(store, access, unit)
    if (!results.some((result) => result.unitId === REGISTRY_UNIT_ID)) continue

    const replacementUnitId = `${unitId}:bounded`
    const [cards, registry] = [readingCards(results), finalRegistry(results)]
    const units = planAssetIntegrationBatches(kind, cards, registry, results, context, fits, replacementUnitId)
    if (units.length > 0)
      report(await store('replaceUnsentIntegration', { ...access, unitId, units, replacementUnitId }))
  }
}

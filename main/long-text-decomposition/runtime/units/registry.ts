import { assetExtractionTypes } from '@shared/extraction/types'
import type { ReadingCard } from '@shared/long-text-decomposition/reading/card'
import { buildEntityRegistry } from '@shared/long-text-decomposition/registry/build'
import { withLentJudgement } from '@shared/long-text-decomposition/registry/lent'
import {
  collectTansyRegistry,
  finishTansyRegistry,
  registryPartsOf,
} from '@shared/long-text-decomposition/registry/merging'
import {
  buildTansyRegistryPrompt,
  materializeTansyRegistry,
  readTansyRegistryEvidence,
  tansyRegistrySchema,
} from '@shared/long-text-decomposition/registry/registrar'
import { judgeRegistry } from '@shared/long-text-decomposition/registry/rounds'
import { type EntityRegistry, registryDecisionsSchema } from '@shared/long-text-decomposition/registry/types'
import { isTansyWorkflow } from '@shared/long-text-decomposition/vocabulary'
import { isOneOf, trimmedList } from '@shared/values'
import type { Attempt } from '../attempt'
import { plainPromptFits } from '../budget'
import { REGISTRY_UNIT_ID, readingCards, readingScopeOf, readUnitResults } from '../saved'

async function judgeInRounds(attempt: Attempt, registry: EntityRegistry, cards: ReadingCard[]): Promise<void> {
  const { access, fence, unit } = attempt
  const { store } = attempt.context
  const hasAssetGoals = attempt.job.goals.some((goal) => isOneOf(goal, assetExtractionTypes))
  const lent = withLentJudgement(registry, await store('getLentRegistry', access), hasAssetGoals)
  if (lent) return attempt.save(lent)
  const [saved] = await store('getReadingParts', { ...access, checkpointId: unit.id })
  const judged = await judgeRegistry({
    registry,
    cards,
    saved,
    hasAssetGoals,
    // Without this attempt's feedback: the rounds must come out the same in every attempt.
    fits: (prompt) => plainPromptFits(attempt.model, prompt, registryDecisionsSchema),
    ask: (prompt) => attempt.ask(prompt, registryDecisionsSchema),
    onProgress: (data) => store('keepProgress', { ...fence, data }),
  })
  await attempt.save(judged)
}

export async function runRegistry(attempt: Attempt): Promise<void> {
  const { job, unit } = attempt
  const results = await readUnitResults(attempt.context.store, attempt.access, unit)
  const cards = readingCards(results)
  const base = buildEntityRegistry(cards, readingScopeOf(job))
  if (!isTansyWorkflow(job.configuration)) return judgeInRounds(attempt, base, cards)
  if (unit.id === REGISTRY_UNIT_ID) return attempt.save(finishTansyRegistry(base, results))

  const { registryRefs, registryMergeRefs } = unit.input ?? {}
  const registry = registryMergeRefs ? collectTansyRegistry(base, registryPartsOf(results)) : base
  const refs = trimmedList(registryMergeRefs ?? registryRefs)
  return attempt.askAndSave({
    prompt: buildTansyRegistryPrompt(registry, cards, refs, job.configuration.knownCards),
    schema: tansyRegistrySchema,
    readEvidence: (ref, offset) => readTansyRegistryEvidence(registry, cards, refs, ref, offset),
    toResult: (answer) => materializeTansyRegistry(answer, registry, refs),
  })
}

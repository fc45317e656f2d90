import { buildEntityRegistry } from '@shared/long-text-decomposition/registry/build'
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
import { isTansyWorkflow } from '@shared/long-text-decomposition/vocabulary'
import { trimmedList } from '@shared/values'
import type { Attempt } from '../attempt'
import { REGISTRY_UNIT_ID, readingCards, readingScopeOf, readUnitResults } from '../saved'

export async function runRegistry(attempt: Attempt): Promise<void> {
  const { job, unit } = attempt
  const results = await readUnitResults(attempt.context.store, attempt.access, unit)
  const cards = readingCards(results)
  const base = buildEntityRegistry(cards, readingScopeOf(job))
  if (!isTansyWorkflow(job.configuration)) throw new Error('当前版本暂不支持整书拆解')
  if (unit.id === REGISTRY_UNIT_ID) return attempt.save(finishTansyRegistry(base, results))

  const { registryRefs, registryMergeRefs } = unit.input ?? {}
  const registry = registryMergeRefs ? collectTansyRegistry(base, registryPartsOf(results)) : base
  const refs = trimmedList(registryMergeRefs ?? registryRefs)
  return attempt.askAndSave({
    prompt: buildTansyRegistryPrompt(registry, cards, refs),
    schema: tansyRegistrySchema,
    readEvidence: (ref, offset) => readTansyRegistryEvidence(registry, cards, refs, ref, offset),
    toResult: (answer) => materializeTansyRegistry(answer, registry, refs),
  })
}

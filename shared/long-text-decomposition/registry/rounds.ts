// The mentions of a long book do not fit one request, so the identity judge is asked in rounds.
import { z } from 'zod'
import { ContentValidationError, type ModelPrompt } from '../content-errors'
import { utf8Bytes } from '../encoding'
import { fittingRuns, largestFitting } from '../lists'
import { type PromptFits, promptLength } from '../prompt-budget'
import type { ReadingCard } from '../reading/card'
import { assertScope } from '../reading/coverage'
import { isKindWide } from './build'
import { applyRegistryDecisions } from './decisions'
import { buildRegistryPrompt, inRegistryOrder, MAX_REGISTRY_PROMPT_CHARACTERS, outermost } from './prompt'
import {
  applyRegistryRepairResponse,
  buildRegistryRepairPrompt,
  type RegistryRepairFailure,
  type RegistryRepairState,
} from './repair'
import { type AmbiguityCluster, type EntityRegistry, type RejectedDecision, registryDecisionSchema } from './types'
import { type ContentWireIds, createContentWireIds } from './wire-ids'

const MAX_REPAIRS = 2
/** A fifth of a request stays free for the decisions of earlier rounds and the feedback of a retry. */
const SPARE = 1 / 4

export interface RegistryJudgement {
  /** As it was built, without decisions. */
  registry: EntityRegistry
  cards: readonly ReadingCard[]
  hasAssetGoals: boolean
  fits: PromptFits
  /** One request. Gives the answer as text or parsed. */
  ask(prompt: ModelPrompt): Promise<unknown>
  /** Keeps what was paid for so far. */
  onProgress(progress: unknown): unknown
  /** What an earlier attempt kept. Anything else is ignored. */
  saved?: unknown
}

const issue = { code: z.string(), message: z.string() }
const progressSchema = z.object({
  finishedRounds: z.int().min(0),
  decisions: z.array(registryDecisionSchema),
  rejectedDecisions: z.array(z.object({ decision: registryDecisionSchema, ...issue })).optional(),
  protocolIssues: z.array(z.object({ ...issue, details: z.array(z.string()) })).optional(),
})

/** The clusters of each round. They depend on the mentions alone, so every attempt gets the same. */
function planRounds({ registry, cards, fits }: RegistryJudgement, wireIds: ContentWireIds): AmbiguityCluster[][] {
  function roundFits(ambiguityClusters: AmbiguityCluster[]): boolean {
    const prompt = buildRegistryPrompt({ ...registry, ambiguityClusters }, cards, wireIds)
    if (promptLength(prompt) * (1 + SPARE) > MAX_REGISTRY_PROMPT_CHARACTERS) return false
    return fits({ ...prompt, user: prompt.user + ' '.repeat(utf8Bytes(prompt.system + prompt.user) * SPARE) })
  }
  /** The last mention of a slice opens the next, so that a chain of decisions can run through all of them. */
  function slicesOfCluster(cluster: AmbiguityCluster): AmbiguityCluster[] {
    const ids = inRegistryOrder(registry, cluster.mentionIds).map(({ id }) => id)
    const slices: AmbiguityCluster[] = []
    for (let from = 0; from < ids.length - 1; ) {
      const sliceOf = (steps: number) => ({ ...cluster, mentionIds: ids.slice(from, from + steps + 1) })
      const steps = largestFitting(ids.length - 1 - from, (count) => roundFits([sliceOf(count)]))
      if (steps) slices.push(sliceOf(steps))
      from += steps || 1
    }
    return slices
  }
  const all = registry.ambiguityClusters
  const byName = outermost(all.filter((cluster) => !isKindWide(cluster))).flatMap(slicesOfCluster)
  const kindWide = all.filter((cluster) => isKindWide(cluster) && roundFits([cluster]))
  return fittingRuns([...byName, ...kindWide], roundFits, '身份核对材料超过模型预算，阅读成果已保留')
}

function givenUp({ fromMentionId, toMentionId, code, message, previousDecision }: RegistryRepairFailure) {
  const undecided = { fromMentionId, toMentionId, relation: 'uncertain' as const, evidenceIds: [], reason: message }
  return { decision: previousDecision ?? undecided, code, message } satisfies RejectedDecision
}

function restore({ registry, saved }: RegistryJudgement, wireIds: ContentWireIds) {
  const progress = progressSchema.safeParse(typeof saved === 'object' ? wireIds.decode(saved) : undefined)
  if (!progress.success) return { judged: registry, finishedRounds: 0 }
  const { finishedRounds, decisions, ...notes } = progress.data
  return { judged: { ...applyRegistryDecisions(registry, { decisions }), ...notes }, finishedRounds }
}

/** What is never asked, or cannot be repaired, stays separate. */
export async function judgeRegistry(judgement: RegistryJudgement): Promise<EntityRegistry> {
  const { registry, cards, fits, ask } = judgement
  assertScope(cards, registry)
  const wireIds = createContentWireIds(registry, cards)
  const rounds = planRounds(judgement, wireIds)
  if (rounds.length > 1 && !judgement.hasAssetGoals) return registry

  const canSend = (prompt: ModelPrompt) => promptLength(prompt) <= MAX_REGISTRY_PROMPT_CHARACTERS && fits(prompt)
  let { judged, finishedRounds } = restore(judgement, wireIds)
  async function report({ decisions, rejectedDecisions, protocolIssues }: EntityRegistry): Promise<void> {
    await judgement.onProgress(wireIds.encode({ finishedRounds, decisions, rejectedDecisions, protocolIssues }))
  }
  async function take(state: RegistryRepairState, answer: unknown): Promise<RegistryRepairState> {
    const next = applyRegistryRepairResponse(state, wireIds.decode(answer))
    const protocolIssues = [...(state.registry.protocolIssues ?? []), ...next.issues]
    await report(next.registry)
    return { ...next, registry: { ...next.registry, protocolIssues } }
  }

  async function judgeRound(copy: EntityRegistry): Promise<EntityRegistry> {
    const informed = buildRegistryPrompt(copy, cards, wireIds)
    const prompt = canSend(informed) ? informed : buildRegistryPrompt({ ...copy, decisions: [] }, cards, wireIds)
    let state = await take({ registry: copy, failures: [], issues: [] }, await ask(prompt))
    for (let repairs = 0; repairs < MAX_REPAIRS && state.failures.length; repairs++) {
      const repair = buildRegistryRepairPrompt(state, cards, wireIds)
      if (!canSend(repair)) break
      const answer = await ask(repair)
      try {
        state = await take(state, answer)
      } catch (error) {
        // An unreadable repair uses up one of the two; it must not cost the round.
        if (!(error instanceof ContentValidationError)) throw error
      }
    }
    const rejectedDecisions = [...(state.registry.rejectedDecisions ?? []), ...state.failures.map(givenUp)]
    return { ...state.registry, rejectedDecisions }
  }

  for (const ambiguityClusters of rounds.slice(finishedRounds)) {
    judged = await judgeRound({ ...judged, ambiguityClusters })
    finishedRounds++
    await report(judged)
  }
  return { ...judged, ambiguityClusters: registry.ambiguityClusters }
}

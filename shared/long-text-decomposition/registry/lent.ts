/*
 * Carries identity decisions that another job made over to this registry, provided both jobs saw
 * the same mentions. The lent mentions are compared with the local ones in order, the lent ids are
 * swapped for local ones, and the decisions are then applied afresh here, so the result never
 * takes the other job's entities as they stand.
 */
import { asRecord, isSameValue, recordList } from '@shared/values'
import { ContentValidationError } from '../content-errors'
import { applyRegistryDecisions } from './decisions'
import type { EntityRegistry, RegistryMention } from './types'

/**
 * Ids differ between the two jobs, so evidence is compared by count alone. Aliases come last
 * because their number varies.
 */
const toldBy = ({ localId, kind, name, aliases, form, evidenceIds }: RegistryMention) => [
  ...[localId, kind, name, form, evidenceIds.length],
  ...aliases,
]

/**
 * The registry as another job has judged it, whose ids come from a source of its own. Undefined when that one tells of
 * other mentions, or nobody was asked about them.
 */
export function withLentJudgement(
  registry: EntityRegistry,
  lent: unknown,
  hasAssetGoals: boolean,
): EntityRegistry | undefined {
  const { mentions, decisions, rejectedDecisions, protocolIssues } = asRecord(lent) as Partial<EntityRegistry>
  const isSame = isSameValue(registry.mentions.map(toldBy), recordList(mentions).map(toldBy as never))
  if (!mentions || !isSame || (hasAssetGoals && !protocolIssues)) return undefined
  const newIds = new Map<unknown, string>()
  for (const [at, { id, evidenceIds }] of registry.mentions.entries()) {
    newIds.set(mentions[at]?.id, id)
    for (const [index, evidenceId] of evidenceIds.entries()) newIds.set(mentions[at]?.evidenceIds[index], evidenceId)
  }
  // The trip through JSON lets the reviver swap ids at any depth. Only values that equal an id as
  // a whole change; an id inside a longer sentence stays.
  const text = JSON.stringify({ decisions, rejectedDecisions, protocolIssues })
  const notes: Pick<EntityRegistry, 'decisions' | 'rejectedDecisions' | 'protocolIssues'> = JSON.parse(
    text,
    (_, value) => newIds.get(value) ?? value,
  )
  try {
    return { ...notes, ...applyRegistryDecisions(registry, { decisions: notes.decisions }) }
  } catch (error) {
    if (error instanceof ContentValidationError) return undefined
    throw error
  }
}

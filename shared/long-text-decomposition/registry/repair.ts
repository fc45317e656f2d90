// A long answer is rarely right as a whole. It is taken decision by decision, and only what failed is asked again.
import { asRecord, asText, isRecord } from '../../values'
import { asMeant } from '../as-meant'
import { ContentValidationError, type ModelPrompt } from '../content-errors'
import { createUnionFind, indexBy } from '../lists'
import type { ReadingCard } from '../reading/card'
import { createIdentityLedger, mayBeJudged } from './decisions'
import { mentionsById } from './lookup'
import { IDENTITY_SYSTEM, registryMaterial } from './prompt'
import {
  type EntityRegistry,
  pairKey,
  type RegistryDecision,
  type RegistryIssue,
  registryDecisionSchema,
} from './types'
import { type ContentWireIds, compactBrief } from './wire-ids'

type Pair = Pick<RegistryDecision, 'fromMentionId' | 'toMentionId'>

/**
 * previousDecision is there only if the entry could be parsed and was then refused; an entry with
 * malformed fields leaves none.
 */
export interface RegistryRepairFailure extends Pair, RegistryIssue {
  previousDecision?: RegistryDecision
}

export interface RegistryRepairState {
  registry: EntityRegistry
  /** In the order in which they first failed. */
  failures: RegistryRepairFailure[]
  /** Of the last answer. They stop nothing. */
  issues: RegistryIssue[]
}

const UNADDRESSABLE = 'UNADDRESSABLE_REGISTRY_PAIR'
const OUT_OF_SCOPE = '已拒绝跨类型、簇外或自指身份提议；原实体和来源观察保留，未进行合并'

const REPAIR_RULES =
  '本次是局部身份修复。previousDecisions 只列出待修实体对周围已通过的约束，其余已通过的判断同样保留，都不得覆盖、删除或重新输出。只为 repair.failedPairs 中的实体对返回完整的修正判断：decisions 是这些实体对的全集，不是全部判断。每一对都必须回答，证据不足可选 uncertain，证据规则不变。一对只能引用两端 evidenceIds 的并集，same 必须从两端各引至少一条；同名但类别不同的提及不共用证据。previousDecision 是上次被拒的输出，不是有效判断；rejectedEvidence 不得再用；missingProof 标出缺少直接证据的一端。不得为缩短输出漏掉实体对，不返回新的实体对，不按名字合并。'

/**
 * A pair answered in the opposite direction is the same pair, so it replaces its failure instead
 * of adding a second one.
 */
const keyOf = ({ fromMentionId, toMentionId }: Pair) => pairKey(fromMentionId, toMentionId)

/**
 * Takes a bare array as well as an object with decisions. An empty array is readable: it settles
 * nothing, and earlier failures stay open.
 */
function entriesOf(answer: unknown): unknown[] {
  const decisions = isRecord(answer) ? answer.decisions : answer
  if (Array.isArray(decisions)) return decisions
  throw new ContentValidationError('INVALID_REGISTRY_RESPONSE', '身份回复必须是仅含完整 decisions 数组的对象')
}

/** Raises only for an answer that is unreadable as a whole. An accepted decision is final. */
export function applyRegistryRepairResponse(state: RegistryRepairState, answer: unknown): RegistryRepairState {
  const { registry } = state
  const ledger = createIdentityLedger(registry)
  // Starts from the earlier failures, so a pair that the answer leaves out remains failed.
  const failures = indexBy(state.failures, keyOf)
  // A snapshot, since failures changes while entries are taken. It is empty for the first answer
  // of a round, and then no pair counts as unrequested.
  const requested = new Set(failures.keys())
  const accepted = indexBy(registry.decisions, keyOf)
  const knownEvidence = new Set(registry.mentions.flatMap(({ evidenceIds }) => evidenceIds))
  const rejectedDecisions = [...(registry.rejectedDecisions ?? [])]
  const issues: RegistryIssue[] = []
  const note = (code: string, message: string, details: string[]) => void issues.push({ code, message, details })

  function reject(decision: RegistryDecision): void {
    // One proposal is recorded once, even if a later answer repeats it with other evidence or a
    // new reason.
    const isSame = (other: RegistryDecision) => keyOf(other) === keyOf(decision) && other.relation === decision.relation
    if (rejectedDecisions.some((rejected) => isSame(rejected.decision))) return
    rejectedDecisions.push({ decision, code: 'INVALID_IDENTITY_PAIR', message: OUT_OF_SCOPE })
  }

  function accept(decision: RegistryDecision, pair: Pair): void {
    try {
      // Must come first: if the ledger refuses the decision by throwing, the pair has neither been
      // marked as accepted nor lost its failure.
      ledger.add(decision)
      accepted.set(keyOf(pair), decision)
      failures.delete(keyOf(pair))
    } catch (error) {
      if (!(error instanceof ContentValidationError)) throw error
      const { code, message, details } = error
      failures.set(keyOf(pair), { ...pair, code, message, details, previousDecision: decision })
    }
  }

  // Sorts one entry by the first check that applies: unknown ids, a pair that may not be judged, a
  // pair already decided, a pair not asked for, malformed fields. Only the last of these, or a
  // refusal by the ledger, makes a failure that is asked again; the others leave at most a note or
  // a rejection.
  function take(entry: unknown, position: number): void {
    const from = asText(asRecord(entry).fromMentionId)
    const to = asText(asRecord(entry).toMentionId)
    const pair = { fromMentionId: from, toMentionId: to }
    const place = [`decisions.${position}`, from, to]
    const reason = asText(asRecord(entry).reason).trim() || '未说明'
    const meant = isRecord(entry) ? asMeant(registryDecisionSchema, { ...entry, reason }) : entry
    const { data: decision, error } = registryDecisionSchema.safeParse(meant)
    const earlier = accepted.get(keyOf(pair))
    if (![from, to].every((id) => mentionsById(registry.mentions).has(id))) {
      note(UNADDRESSABLE, '失败判断没有可安全定位的已提供实体对，不能猜测修正ID', place)
    } else if (!mayBeJudged(registry, from, to)) {
      // Recorded as a rejected decision only if it is complete and cites known evidence; otherwise
      // it is just noted.
      if (decision?.evidenceIds.every((id) => knownEvidence.has(id))) reject(decision)
      else note(UNADDRESSABLE, '无效身份提议还含未知证据或不完整字段，不能推测修复', place)
    } else if (earlier) {
      // Repeating an accepted relation is harmless and passes silently. A different relation, or
      // an entry that cannot be parsed, is noted and the accepted one stays.
      if (decision?.relation === earlier.relation) return
      note('PRESERVED_REGISTRY_DECISION', '局部修复不能覆盖已通过的身份判断', [from, to])
    } else if (requested.size && !requested.has(keyOf(pair))) {
      note('UNREQUESTED_REGISTRY_PAIR', '局部修复返回了待修范围外的实体对', [from, to])
    } else if (error) {
      const details = error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)
      const message = '此身份判断字段不符合完整协议'
      failures.set(keyOf(pair), { ...pair, code: 'INVALID_REGISTRY_DECISION', message, details })
    } else accept(decision, pair)
  }

  // Order matters within an answer: after 1 same 2 and 2 same 3, a later 1 different 3 is the one
  // that fails.
  entriesOf(answer).forEach(take)
  return { registry: { ...ledger.result(), rejectedDecisions }, failures: [...failures.values()], issues }
}

/** The ends of the failed pairs, and whatever has been found to be the same as one of them. */
function mentionsAround({ registry, failures }: RegistryRepairState): Set<string> {
  // Follows only same links. If 1 and 2 failed while 2 to 12 are already joined, all twelve are
  // shown, so that the model sees what its answer would join. Mentions outside the current
  // clusters are left out.
  const links = createUnionFind<string>()
  for (const it of registry.decisions) if (it.relation === 'same') links.join([it.fromMentionId, it.toMentionId])
  const roots = new Set(failures.flatMap((it) => [it.fromMentionId, it.toMentionId]).map(links.rootOf))
  const asked = registry.ambiguityClusters.flatMap(({ mentionIds }) => mentionIds)
  return new Set(asked.filter((id) => roots.has(links.rootOf(id))))
}

function failedPair(failure: RegistryRepairFailure, registry: EntityRegistry) {
  const { fromMentionId, toMentionId, previousDecision } = failure
  const cited = previousDecision?.evidenceIds ?? []
  const ends = [fromMentionId, toMentionId].flatMap((id) => mentionsById(registry.mentions).get(id) ?? [])
  const endpoints = ends.map(({ id, kind, name, evidenceIds }) => {
    // Only a same needs proof from both ends. If it cites just the evidence of the first, the
    // second is marked as missing proof.
    const missingProof = previousDecision?.relation === 'same' && !cited.some((it) => evidenceIds.includes(it))
    return { id, kind, name, evidenceIds, missingProof }
  })
  // Evidence that was cited but belongs to neither end, which the rules forbid using again.
  const foreign = cited.filter((id) => !ends.some(({ evidenceIds }) => evidenceIds.includes(id)))
  return { ...failure, endpoints, rejectedEvidence: { evidenceIds: foreign } }
}

export function buildRegistryRepairPrompt(
  state: RegistryRepairState,
  cards: readonly ReadingCard[],
  wireIds: ContentWireIds,
): ModelPrompt {
  const { registry, failures, issues } = state
  // Encoding translates ids only in id fields, so those within the details of issues are replaced
  // as text here.
  const repair = {
    retainedDecisionCount: registry.decisions.length,
    rejectedDecisionCount: registry.rejectedDecisions?.length ?? 0,
    failedPairs: failures.map((failure) => failedPair(failure, registry)),
    protocolIssues: issues.map((issue) => ({ ...issue, details: issue.details.map(wireIds.encodeText) })),
  }
  // Only the material is compacted. The repair part is added afterwards and keeps its empty lists,
  // such as a rejectedEvidence without entries.
  const material = asRecord(compactBrief(registryMaterial(registry, cards, mentionsAround(state))))
  return {
    system: `${IDENTITY_SYSTEM}\n${REPAIR_RULES}`,
    user: JSON.stringify(wireIds.encode({ ...material, repair })),
  }
}

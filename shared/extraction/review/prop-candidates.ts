// Extracted props as the user reviews them, and where each of them is to go.

import { findPropIdentityMatches } from '@shared/props/identity'
import { isSpecificPropName, normalizePropName, propLabels, uniquePropStrings } from '@shared/props/labels'
import type { ExtractedProp, PropItemRecord } from '@shared/props/types'
import { cachedFor } from '@shared/values'
import {
  compareByWeight,
  isChosen,
  type LongTextIdentity,
  type ReviewRow,
  vanishedTargetError,
  withoutSharedTargets,
} from './rows'

// No id holds a colon.
export const AUTO_PROP_TARGET = 'target:auto'
export const NEW_PROP_TARGET = 'target:new'
/** Only in drafts of an earlier version; it means a new prop. */
export const REVIEW_PROP_TARGET = 'target:review'
export const PROP_CANDIDATE_TARGET_PREFIX = 'candidate:'

const MIN_SELECTED_CONFIDENCE = 0.45
const TARGET_GONE = '合并目标已不存在，请重新选择'

export interface PropReviewCandidate extends ExtractedProp, ReviewRow, LongTextIdentity {
  /** One of the targets above, a prop's id, or the prefix and the key of another candidate. */
  mergeTargetId: string
  possibleMatchNames: string[]
  /** The author has said himself what state it is in. */
  stateEdited?: boolean
}

export type KnownProp = Pick<PropItemRecord, 'id' | 'name' | 'aliases' | 'type' | 'description' | 'evidence'>

const identityEntries = cachedFor((props: readonly KnownProp[]) =>
  props.map((prop) => ({ ...prop, existingPropId: prop.id })),
)

function proposeTarget(prop: ExtractedProp & LongTextIdentity, entries: ReturnType<typeof identityEntries>) {
  const aliases = prop.knownName ? [...prop.aliases, prop.knownName] : prop.aliases
  const { targetId, possibleIds } = findPropIdentityMatches({ ...prop, aliases }, entries)
  const otherwise = possibleIds.length || prop.longTextIdentityId ? NEW_PROP_TARGET : AUTO_PROP_TARGET
  return {
    mergeTargetId: prop.independentProp ? NEW_PROP_TARGET : (targetId ?? otherwise),
    possibleMatchNames: entries.filter(({ id }) => possibleIds.includes(id)).map(({ name }) => name),
  }
}

/** Candidates that may be one object are pointed out, and never merged unasked. */
function markDuplicates(candidates: readonly PropReviewCandidate[]): PropReviewCandidate[] {
  const labelled = candidates.map((row) => ({ row, key: normalizePropName(row.name), labels: propLabels(row) }))
  return labelled.map(({ row, key, labels }) => {
    const isOpen = row.mergeTargetId === (row.longTextIdentityId ? NEW_PROP_TARGET : AUTO_PROP_TARGET)
    if (row.existingPropId || !isOpen) return row
    const specific = labels.filter((label) => isSpecificPropName(label, row.type))
    const names = labelled
      .filter((other) => other.row !== row && (other.key === key || specific.some((own) => other.labels.includes(own))))
      .map((other) => other.row.name)
    if (!names.length) return row
    const possibleMatchNames = uniquePropStrings([...row.possibleMatchNames, ...names])
    return { ...row, mergeTargetId: NEW_PROP_TARGET, possibleMatchNames }
  })
}

export function preparePropCandidates(
  extracted: readonly (ExtractedProp & LongTextIdentity)[],
  props: readonly KnownProp[],
): PropReviewCandidate[] {
  const entries = identityEntries(props)
  const candidates = extracted.map((prop, position) => {
    const confidence = prop.confidence ?? 0.75
    return {
      ...prop,
      key: prop.longTextIdentityId || prop.identityId || `legacy:${normalizePropName(prop.name)}:${position}`,
      foundName: prop.name,
      confidence,
      selected: confidence >= MIN_SELECTED_CONFIDENCE,
      selectedEdited: false,
      targetEdited: false,
      ...proposeTarget(prop, entries),
    }
  })
  return markDuplicates(withoutSharedTargets(candidates, { mergeTargetId: NEW_PROP_TARGET })).sort(compareByWeight)
}

/** A new name asks anew which prop is meant, unless the text has proven it. */
export function updatePropCandidateName(
  candidate: PropReviewCandidate,
  name: string,
  props: readonly KnownProp[],
): PropReviewCandidate {
  const renamed = { ...candidate, name }
  return candidate.existingPropId ? renamed : { ...renamed, ...proposeTarget(renamed, identityEntries(props)) }
}

/** The id of the prop to update, or empty for a new one. Throws when the chosen prop is gone. */
export function resolvePropReviewTarget(candidate: PropReviewCandidate, props: readonly KnownProp[]): string {
  const { extractionAssetId, mergeTargetId, longTextIdentityId } = candidate
  const written = props.find(({ id }) => id === extractionAssetId)
  if (written) return written.id
  if (mergeTargetId === NEW_PROP_TARGET || mergeTargetId === REVIEW_PROP_TARGET) return ''
  if (!mergeTargetId || mergeTargetId === AUTO_PROP_TARGET)
    return longTextIdentityId ? '' : (findPropIdentityMatches(candidate, identityEntries(props)).targetId ?? '')
  if (!props.some(({ id }) => id === mergeTargetId)) throw vanishedTargetError(candidate.name)
  return mergeTargetId
}

const targetedKey = ({ mergeTargetId }: PropReviewCandidate) =>
  mergeTargetId.startsWith(PROP_CANDIDATE_TARGET_PREFIX)
    ? mergeTargetId.slice(PROP_CANDIDATE_TARGET_PREFIX.length)
    : undefined

/** The end of the chain of candidates that `row` is merged into. Throws when the chain is broken or a loop. */
export function rootOf(row: PropReviewCandidate, chosen: readonly PropReviewCandidate[]): PropReviewCandidate {
  const passed = new Set([row])
  let current = row
  for (let key = targetedKey(row); key !== undefined; key = targetedKey(current)) {
    const next = chosen.find((other) => other.key === key)
    if (!next) throw new Error(`“${current.name}”引用的待合并候选未选择写入，请先选中它或新建为独立道具`)
    if (passed.has(next)) throw new Error('候选合并关系形成循环，请重新选择')
    passed.add(next)
    current = next
  }
  return current
}

export function describePropCandidateDestination(
  candidate: PropReviewCandidate,
  candidates: readonly PropReviewCandidate[],
  props: readonly KnownProp[],
): string {
  const key = targetedKey(candidate)
  if (key !== undefined) {
    const other = candidates.find((row) => row.key === key)
    return other ? `并入本次候选：${other.name}${other.selected ? '' : '（尚未选中）'}` : TARGET_GONE
  }
  try {
    const targetId = resolvePropReviewTarget(candidate, props)
    const target = props.find(({ id }) => id === targetId)
    if (target) return `合并已有道具：${target.name}`
  } catch {
    return TARGET_GONE
  }
  return candidate.possibleMatchNames.length || candidate.independentProp ? '身份待核，当前按新建保存' : '新建道具'
}

export function summarizePropReviewWrites(candidates: readonly PropReviewCandidate[], props: readonly KnownProp[]) {
  const chosen = candidates.filter(isChosen)
  const created = new Set<string>()
  const updated = new Set<string>()
  let mergedCandidates = 0
  let invalid = 0
  for (const row of chosen) {
    try {
      const root = rootOf(row, chosen)
      const targetId = resolvePropReviewTarget(root, props)
      if (targetId) updated.add(targetId)
      else created.add(root.key)
      if (root !== row) mergedCandidates++
    } catch {
      invalid++
    }
  }
  return { newCount: created.size, existingCount: updated.size, mergedCandidates, invalid }
}

import { z } from 'zod'
import { normalizeAssetCandidateName } from '../../assets/candidate-name'
import { distinct } from '../lists'
import { ids, nonEmpty, type ReadingScope } from '../reading/card'

export const MENTION_KINDS = ['character', 'scene-family', 'scene', 'prop'] as const
export type MentionKind = (typeof MENTION_KINDS)[number]

/** The highest first. A tier decides how much work a character gets, never whether it becomes an asset. */
export const CHARACTER_TIERS = ['protagonist', 'major_supporting', 'minor_supporting', 'passerby'] as const
export type CharacterTier = (typeof CHARACTER_TIERS)[number]

export interface Named {
  name: string
  aliases: string[]
}

/** One observation on one card. */
export interface RegistryMention extends Named {
  id: string
  cardId: string
  localId: string
  kind: MentionKind
  form: string
  evidenceIds: string[]
}

export interface RegistryEntity extends Named {
  id: string
  kind: MentionKind
  tier?: CharacterTier
  mentionIds: string[]
  evidenceIds: string[]
}

/** Mentions that may be asked about together. It asserts no identity. */
export interface AmbiguityCluster {
  id: string
  kind: MentionKind
  mentionIds: string[]
  reason: string
}

export const registryDecisionSchema = z.strictObject({
  fromMentionId: nonEmpty,
  toMentionId: nonEmpty,
  relation: z.enum(['same', 'different', 'uncertain']),
  evidenceIds: ids,
  reason: nonEmpty,
})

export const registryDecisionsSchema = z.strictObject({ decisions: z.array(registryDecisionSchema) })

export type RegistryDecision = z.infer<typeof registryDecisionSchema>

export interface RegistryIssue {
  code: string
  message: string
  details: string[]
}

export interface RejectedDecision {
  decision: RegistryDecision
  code: string
  message: string
}

/** Every mention belongs to exactly one entity, and the mentions of an entity are of one kind. */
export interface EntityRegistry extends ReadingScope {
  type: 'entity-registry'
  schemaVersion: 1
  mentions: RegistryMention[]
  entities: RegistryEntity[]
  ambiguityClusters: AmbiguityCluster[]
  decisions: RegistryDecision[]
  rejectedDecisions?: RejectedDecision[]
  /** Entries of the model's answers that could not be used. */
  protocolIssues?: RegistryIssue[]
}

/** What one registrar made of the entities that it was shown. */
export interface TansyRegistryPart {
  type: 'tansy-registry-part'
  decisions: { mentionIds: string[]; name?: string; tier?: CharacterTier }[]
  entities: RegistryEntity[]
}

export const labelsOf = ({ name, aliases }: Named): string[] => distinct([name, ...aliases])

/** By which all of them go, in the form in which names are compared. */
export function commonLabels(members: readonly Named[]): string[] {
  const [first = [], ...others] = members.map((member) => labelsOf(member).map(normalizeAssetCandidateName))
  return first.filter((label) => others.every((labels) => labels.includes(label)))
}

export function highestTier(holders: readonly { tier?: CharacterTier }[]): CharacterTier {
  return CHARACTER_TIERS.find((tier) => holders.some((holder) => holder.tier === tier)) ?? 'passerby'
}

/** Every other name of the members. */
export function aliasesBeside(name: string, members: readonly Named[]): string[] {
  return distinct(members.flatMap(labelsOf)).filter((label) => label !== name)
}

/** The same in either order. */
export const pairKey = (a: string, b: string) => (a < b ? `${a}|${b}` : `${b}|${a}`)

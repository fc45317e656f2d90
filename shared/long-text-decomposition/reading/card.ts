// The reading card in its three forms: as the model writes it, with its quotes filled in, and as it is stored.
import { z } from 'zod'
import { text, textFields, texts } from '../../ai/schema-fields'
import { APPEARANCE_KINDS, CHARACTER_IMPORTANCES, LIFE_STAGES } from '../../characters/types'
import { ASSET_IMPORTANCES } from '../../scenes/types'
import type { LongTextChunk } from '../records'

/**
 * The narrative layers are listed once as values, so the enum `layer` and the type below follow
 * when one is added; the reading prompt describes them in prose and has to be changed by hand.
 */
export const NARRATIVE_LAYERS = ['present', 'past', 'dream', 'vision', 'hypothetical', 'claimed', 'unknown'] as const
export type NarrativeLayer = (typeof NARRATIVE_LAYERS)[number]

/**
 * The trimmed value is only tested, not returned: ' a ' passes with its spaces, while '   ' is
 * refused.
 */
export const nonEmpty = z.string().refine((value) => value.trim() !== '', '不能为空')
/**
 * An empty list passes, and so do repeated ids; only a blank entry is refused.
 */
export const ids = z.array(nonEmpty)
export const layer = z.enum(NARRATIVE_LAYERS)
export const form = z.enum(['human', 'animal', 'nonhuman', 'unknown'])
export const assetKind = z.enum(['individual', 'crowd'])

const basis = z.enum(['explicit', 'inferred', 'unspecified'])
/**
 * A fraction with both ends allowed: 0.9 passes, 90 does not.
 */
const confidence = z.number().min(0).max(1)
/**
 * The objects from here to `profile` are plain groups of fields, not schemas. They are spread into
 * the entities below, so a change to one reaches each entity that spreads it.
 */
const named = { id: nonEmpty, name: nonEmpty }
const grounds = { evidenceIds: ids, layer, basis, confidence }
const eligibility = { assetEligible: z.boolean(), exclusionReason: text }
/**
 * A missing layer becomes 'unknown' here, while `grounds` has no default: a character, scene or
 * prop without a layer fails the schema, an event or relationship without one does not.
 */
const described = { description: text, evidenceIds: ids, layer: layer.default('unknown') }
const profile = { description: text, basis, evidenceIds: ids, confidence }

/**
 * Age and voice carry their own basis, evidence and confidence through `profile`, apart from those
 * of the character as a whole, so a person may be explicit while the age stays unspecified.
 */
const character = z.object({
  ...named,
  aliases: texts,
  form,
  assetKind,
  ...textFields('role', 'description'),
  tags: texts,
  importance: z.enum(CHARACTER_IMPORTANCES),
  ...eligibility,
  age: z.object({ ...profile, lifeStage: z.enum(LIFE_STAGES) }),
  voice: z.object({ ...profile, sampleText: text }),
  appearances: z.array(z.object({ kind: z.enum(APPEARANCE_KINDS), label: text, ...described })),
  ...grounds,
})

const sceneFamily = z.object({ ...named, ...textFields('description', 'sharedVisualRules'), ...grounds })

/**
 * `familyId` is plain text to the schema: nothing here checks that it names an entry of
 * `sceneFamilies`.
 */
const scene = z.object({
  ...named,
  aliases: texts,
  ...textFields('type', 'description', 'familyId', 'familyRole', 'visualDescription'),
  ...textFields('stateLabel', 'timeState', 'spatialArrangement'),
  importance: z.enum(ASSET_IMPORTANCES),
  ...eligibility,
  ...grounds,
})

/**
 * `holderId` and `sceneId` are likewise not resolved here; an id that no character or scene has
 * still passes the schema.
 */
const prop = z.object({
  ...named,
  aliases: texts,
  ...textFields('type', 'physicalIdentity', 'holderId', 'sceneId', 'state'),
  ...textFields('storyFunction', 'description', 'visualDescription'),
  importance: z.enum(ASSET_IMPORTANCES),
  ...eligibility,
  ...grounds,
})

/**
 * The three id lists must be present but may be empty, whereas `dialogueEvidenceIds` may be left
 * out altogether.
 */
const event = z.object({
  id: nonEmpty,
  ...textFields('title', 'cause', 'result'),
  characterIds: ids,
  sceneIds: ids,
  propIds: ids,
  ...described,
  dialogueEvidenceIds: ids.optional(),
})

/**
 * Both ends must be filled in, yet the schema neither looks them up nor refuses a relationship
 * whose two ends are equal.
 */
const relationship = z.object({ id: nonEmpty, fromId: nonEmpty, toId: nonEmpty, type: text, ...described })
const notes = z.array(z.object({ id: nonEmpty, title: text, ...described })).default([])

/**
 * Only the form of the evidence differs between what the model writes and what is quoted, so it is
 * the parameter and the rest can't drift apart. Characters, scenes and props have no default:
 * leaving one out fails the card, while missing events, relationships, notes and the like become
 * [].
 */
function cardWith<Evidence extends z.ZodType>(evidence: Evidence) {
  return z.object({
    type: z.literal('reading-card'),
    schemaVersion: z.literal(1),
    complete: z.boolean(),
    summary: nonEmpty,
    evidence: z.array(evidence),
    characters: z.array(character),
    sceneFamilies: z.array(sceneFamily).default([]),
    scenes: z.array(scene),
    props: z.array(prop),
    events: z.array(event).default([]),
    relationships: z.array(relationship).default([]),
    foreshadowing: notes,
    worldRules: notes,
    style: notes,
    unresolved: z.array(z.object({ ...textFields('question', 'reason'), evidenceIds: ids })).default([]),
  })
}

/** Evidence names a source segment. */
export const readingCardWireSchema = cardWith(z.object({ id: nonEmpty, sourceIds: ids.length(1) }))

/** Evidence quotes the source; `prefix` and `suffix` tell apart a quote that stands twice. */
export const readingCardSchema = cardWith(
  z.object({ id: nonEmpty, quote: text, prefix: text.optional(), suffix: text.optional() }),
)

/**
 * These are the types after parsing, so a list with a default, such as `events`, is not optional
 * in them.
 */
export type ReadingCardWire = z.infer<typeof readingCardWireSchema>
export type QuotedReadingCard = z.infer<typeof readingCardSchema>
export type CardCharacter = z.infer<typeof character>
export type CardSceneFamily = z.infer<typeof sceneFamily>
export type CardScene = z.infer<typeof scene>
export type CardProp = z.infer<typeof prop>

export type ReadingChunk = Omit<LongTextChunk, 'order'>

/**
 * The project and source that cards belong to. `assertScope` compares the first two members and
 * leaves the revision aside.
 */
export interface ReadingScope {
  projectId: string
  sourceHash: string
  sourceRevision: string
}

/**
 * `start` and `end` count in the coordinates of the chunk's own range, not from the beginning of
 * its text, and `end` is exclusive: a quote of 5 characters at 111 ends at 116.
 */
export interface ReadingEvidence {
  id: string
  quote: string
  chapterId: string
  chapterTitle: string
  sourceHash: string
  start: number
  end: number
}

/** Its evidence ids are stable: the same range of the same source has the same id in every job. */
export interface ReadingCard extends Omit<QuotedReadingCard, 'evidence'>, ReadingScope {
  evidence: ReadingEvidence[]
  chunkId: string
  /**
   * Compared with the chunk's hash when coverage is judged, so a card made from other content
   * doesn't count as a reading of it.
   */
  chunkHash: string
  chapterId: string
  chapterTitle: string
  chapterOrder: number
  chapterNumber: number
  start: number
  end: number
}

export interface ReadingBatch {
  type: 'reading-batch'
  schemaVersion: 1
  cards: ReadingCard[]
}

/** Only these members, whatever else the record holds. */
export const scopeOf = ({ projectId, sourceHash, sourceRevision }: ReadingScope): ReadingScope => ({
  projectId,
  sourceHash,
  sourceRevision,
})

/**
 * A single shared object, list included: spread it into a new one before changing a member, or
 * each holder of it changes too.
 */
export const UNKNOWN_AGE: CardCharacter['age'] = {
  description: '',
  basis: 'unspecified',
  evidenceIds: [],
  confidence: 0,
  lifeStage: 'unknown',
}

export const UNKNOWN_VOICE: CardCharacter['voice'] = {
  description: '',
  basis: 'unspecified',
  evidenceIds: [],
  confidence: 0,
  sampleText: '',
}

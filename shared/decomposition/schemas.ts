// What the page and the agents hand to a decomposition job.
import { z } from 'zod'
import { assetExtractionTypes } from '../extraction/types'
import { citedSegments } from '../long-text-decomposition/source-segments'

const id = z.string().min(1).max(512)
/**
 * A missing field becomes an empty string, so a model may leave it out; null is still refused.
 */
const text = z.string().default('')
const texts = z.array(z.string()).default([])
const topic = z.enum(assetExtractionTypes)
const form = z.enum(['human', 'animal', 'nonhuman', 'unknown'])
const assetKind = z.enum(['individual', 'crowd'])
const tier = z.enum(['main', 'supporting', 'minor'])
const order = z.int().min(1)
/**
 * Shared by character observations, mentions and registry entries. Both stay optional here, while
 * a finished character card must have them.
 */
const classification = { form: form.optional(), assetKind: assetKind.optional() }

/**
 * The name may be blank at this point: the registry skips such an observation, so one bad item
 * does not cost the whole reading.
 */
const observation = z.object({
  name: z.string(),
  aliases: texts,
  description: text,
  sources: citedSegments.default([]),
})
export const ReadingObservationSchema = observation.extend(classification)
/**
 * Scenes and props use the plain observation. A `form` sent with one of them is stripped by zod,
 * not refused.
 */
const readingCard = z.object({
  chapterId: id,
  summary: text,
  characters: z.array(ReadingObservationSchema).default([]),
  scenes: z.array(observation).default([]),
  props: z.array(observation).default([]),
})

export const RegistryMentionSchema = z.object({
  id,
  chapterId: id,
  chapterOrder: order,
  aliases: texts,
  description: text,
  sources: texts,
  ...classification,
})

/**
 * The name is trimmed before its length is checked, so one made of spaces is refused.
 */
export const AssetRegistryEntrySchema = z.object({
  id,
  name: z.string().trim().min(1),
  aliases: texts,
  mentions: z.array(RegistryMentionSchema).default([]),
  ...classification,
  firstChapterOrder: order,
  chunkCount: z.int().min(0),
  ignored: z.boolean().optional(),
  /** The author has once deleted its card. */
  wasDeleted: z.boolean().optional(),
  tier: tier.optional(),
})

/**
 * The three lists have no default: whoever saves a registry must send every topic, even an empty
 * one.
 */
export const AssetRegistrySchema = z.object({
  version: z.int().min(0),
  updatedAt: z.string(),
  editedByUser: z.boolean(),
  characters: z.array(AssetRegistryEntrySchema),
  scenes: z.array(AssetRegistryEntrySchema),
  props: z.array(AssetRegistryEntrySchema),
  /** By topic, a colon and a name that exactly one entry bears. */
  nameIndex: z.record(z.string(), z.string()),
})

/**
 * One flat shape serves all four kinds. When `entryIds` is not empty it alone picks the entries
 * and `names` is ignored; when both are empty the decision touches nothing. `canonicalName`
 * matters to a merge and `tier` to a tier decision.
 */
export const RegistryDecisionSchema = z.object({
  kind: z.enum(['merge', 'split', 'ignore', 'tier']),
  topic,
  entryIds: texts,
  names: texts,
  canonicalName: z.string().optional(),
  tier: tier.optional(),
  reason: z.string().optional(),
})

export const CardEvidenceSchema = z.object({
  chapterId: z.string(),
  chapterTitle: z.string(),
  chapterOrder: z.number(),
  quote: z.string(),
})

/**
 * Unlike the readings, cards get no defaults: aliases and evidence must be present, if only as
 * empty lists.
 */
const card = z.object({
  id,
  name: z.string().min(1),
  registryEntryId: z.string().optional(),
  aliases: z.array(z.string()),
  description: z.string(),
  /** Of all chapters that mention it. Cards of earlier versions lack them. */
  chapterTitles: z.array(z.string()).optional(),
  evidence: z.array(CardEvidenceSchema),
})
/**
 * Scenes and props rank by core, recurring or minor, whereas characters use the registry's tiers,
 * so the two scales cannot be compared directly.
 */
const drawnCard = card.extend({ type: z.string(), importance: z.enum(['core', 'recurring', 'minor']) })

/**
 * Keyed by topic so that the schema for one topic can be picked directly; each key must equal the
 * `topic` literal inside its schema.
 */
export const CARD_SCHEMAS = {
  characters: card.extend({
    topic: z.literal('characters'),
    role: z.string(),
    appearance: z.string(),
    personality: z.string(),
    ability: z.string(),
    speech: z.string(),
    age: z.string().optional(),
    lifeStage: z.string().optional(),
    form,
    assetKind,
    tags: z.array(z.string()),
    importance: tier,
  }),
  scenes: drawnCard.extend({
    topic: z.literal('scenes'),
    family: z.string().optional(),
    space: z.string(),
    visualDescription: z.string(),
  }),
  props: drawnCard.extend({
    topic: z.literal('props'),
    holder: z.string().optional(),
    scene: z.string().optional(),
    physicalIdentity: z.string(),
    storyFunction: z.string(),
    currentState: z.string(),
  }),
}

/**
 * The topic selects the schema first, so a faulty scene is reported with the issues of a scene and
 * not those of all three shapes.
 */
export const AssetCardSchema = z.discriminatedUnion('topic', [
  CARD_SCHEMAS.characters,
  CARD_SCHEMAS.scenes,
  CARD_SCHEMAS.props,
])

/**
 * The limit is inclusive, and nothing is cut off: a submission with 501 cards is refused as a
 * whole.
 */
export const MAX_CARDS_PER_SUBMISSION = 500

export const ReviewIssueSchema = z.object({
  topic,
  cardId: z.string().optional(),
  code: z.string(),
  message: z.string(),
  chapterOrder: z.number().optional(),
})

/**
 * Answers for a whole chunk at once. Its cards carry no chapter order, which the single reading
 * below does require.
 */
export const ReadingBatchSchema = z.object({
  kind: z.literal('reading-batch'),
  data: z.object({ chunkId: id, cards: z.array(readingCard) }),
})

/**
 * An answer without decisions is valid and leaves the registry as it was built.
 */
export const RegistrySubmissionSchema = z.object({
  kind: z.literal('registry'),
  decisions: z.array(RegistryDecisionSchema).default([]),
})

/**
 * `kind` chooses the branch, and the types derive each submission from it. `complete` accepts
 * nothing but true, so a finish-card cannot report unfinished work. A review without issues is a
 * valid answer.
 */
export const UnitSubmissionSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('reading'),
    data: readingCard.extend({
      type: z.literal('reading-checkpoint').default('reading-checkpoint'),
      chunkId: id,
      chapterOrder: order,
    }),
  }),
  ReadingBatchSchema,
  z.object({
    kind: z.literal('finish-card'),
    data: z.object({ type: z.literal('finish-card'), chunkId: id, complete: z.literal(true) }),
  }),
  RegistrySubmissionSchema,
  z.object({ kind: z.literal('assets'), topic, cards: z.array(AssetCardSchema).max(MAX_CARDS_PER_SUBMISSION) }),
  z.object({ kind: z.literal('review'), topic, issues: z.array(ReviewIssueSchema).default([]) }),
  z.object({ kind: z.literal('coverage'), expected: z.int().min(0), saved: z.int().min(0) }),
])

/**
 * A window of 0 passes here; the chunk planner is what refuses models that are too small.
 */
export const DecompositionModelSchema = z.object({
  modelId: id,
  displayName: z.string(),
  contextWindow: z.int().min(0),
  maxOutputTokens: z.int().min(1).optional(),
  thinkingLevel: z.string().min(1).max(64).optional(),
})

export const JobChapterSchema = z.object({
  id,
  title: z.string(),
  order,
  volume: z.string().optional(),
  text: z.string(),
})

/**
 * The optional flags have no default, so a missing one arrives as undefined and not false.
 * `knownCards` is a partial record, which lets a job name cards for some topics and leave out the
 * others.
 */
export const JobInputSchema = z.object({
  projectId: id,
  projectTitle: z.string(),
  chapters: z.array(JobChapterSchema),
  range: z.object({ start: order, end: z.int().min(0) }),
  extractionMode: z.enum(['full', 'incremental', 'gap-fill']),
  selectedTopics: z.array(topic).optional(),
  targetedTopic: topic.optional(),
  targetedAsset: z
    .object({
      name: z.string(),
      aliases: z.array(z.string()).optional(),
      excerpt: z.string().optional(),
      chapterIds: z.array(id).optional(),
      scanAll: z.boolean().optional(),
    })
    .optional(),
  /** What its readers are told of the project's cards. */
  knownCards: z.partialRecord(topic, z.array(z.string())).optional(),
  models: z.object({ reading: DecompositionModelSchema, integration: DecompositionModelSchema }),
  autoContinue: z.boolean().optional(),
  /** The author wants back what he has deleted before. */
  takesDeleted: z.boolean().optional(),
  /** The agents answer from a script instead of a model. */
  faux: z.boolean().optional(),
  /** No card is written into the project. */
  dryRun: z.boolean().optional(),
})

/**
 * The schema does not tie the extra fields to an action: `retry-unit` without a `unitId` passes,
 * so the code that handles an action has to check for what it needs.
 */
export const JobControlSchema = z.object({
  action: z.enum([
    'start',
    'resume',
    'pause',
    'stop',
    'advance',
    'retry-review',
    'retry-unit',
    'skip-unit',
    'set-auto-continue',
  ]),
  unitId: id.optional(),
  autoContinue: z.boolean().optional(),
})

/**
 * `operation` selects the branch, and the closing message answers a value that fits none of them.
 * A control command carries its fields flat beside `operation` and `jobId`, not nested as `create`
 * does with `input`.
 */
export const DecompositionCommandSchema = z.discriminatedUnion(
  'operation',
  [
    z.object({ operation: z.literal('models') }),
    z.object({ operation: z.literal('create'), input: JobInputSchema }),
    z.object({ operation: z.literal('list'), projectId: id }),
    z.object({ operation: z.literal('repair-assets'), projectId: id }),
    z.object({ operation: z.enum(['get', 'chapters', 'registry', 'records', 'issues', 'delete', 'run']), jobId: id }),
    z.object({ operation: z.literal('cards'), jobId: id, topic: topic.optional() }),
    z.object({ operation: z.literal('save-registry'), jobId: id, registry: AssetRegistrySchema }),
    z.object({ operation: z.literal('keep-text'), jobId: id, cardId: id, text: z.string() }),
    JobControlSchema.extend({ operation: z.literal('control'), jobId: id }),
  ],
  '不支持的资产拆解操作',
)

/** The first issues of a refused value, each with its path, short enough to be sent back to a model. */
export function describeIssues({ issues }: z.ZodError): string {
  // Numbers become indexes and later keys get a dot: ['data', 'cards', 0, 'name'] reads
  // data.cards[0].name.
  const pathOf = (path: PropertyKey[]) =>
    path.map((part, index) => (typeof part === 'number' ? `[${part}]` : `${index ? '.' : ''}${String(part)}`)).join('')
  // An issue with the value itself has an empty path and is shown as `submission`. The final cut
  // counts characters, so it can end inside a message.
  return issues
    .slice(0, 6)
    .map(({ path, message }) => `${pathOf(path) || 'submission'}：${message}`)
    .join('；')
    .slice(0, 1600)
}

// A short drama as one file for other programs. The studio itself neither writes nor reads it yet.
import { z } from 'zod'
import { APPEARANCE_KINDS } from '../characters/types'
import { SCRIPT_SPLIT_PRODUCTION_PROFILES } from '../storyboard/units/types'
import { sha256Digest } from './asset-reference'
import { vqCanvasImageReferenceSchema } from './image-reference'

/**
 * `trim` runs before `min`, so an id of blanks alone fails, and a parsed id has no blanks around
 * it.
 */
const nonEmptyId = z.string().trim().min(1)
/**
 * Takes a time that ends in `Z` or in an offset such as `+08:00`; one with neither fails.
 */
const isoTimestamp = z.iso.datetime({ offset: true })
const ids = z.array(nonEmptyId)
const texts = z.array(z.string())
/**
 * Any string passes, even an empty one. A field of this kind must be present but may have nothing
 * to say.
 */
const text = z.string()
const images = z.array(vqCanvasImageReferenceSchema)
const entityName = text.max(512)

/** The voice of a character, as the workspace keeps it. */
export const vqCanvasVoiceReferenceSchema = z.strictObject({
  id: text,
  source: z.enum(['generated', 'uploaded']),
  audioPath: text,
  fileName: text,
  mimeType: text,
  sha256: text,
  durationSec: z.number().min(0).optional(),
  sampleText: text,
  voiceDescription: text,
  modelId: text,
  modelLabel: text.optional(),
  provider: text,
  generationParams: z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.null()])),
  createdAt: text,
  updatedAt: text,
})

const splitDocument = z.strictObject({
  documentId: nonEmptyId,
  title: text.max(1024),
  contentText: text,
  rawContentText: text,
  skillId: text.max(512),
  skillName: text.max(512),
  skillVersion: text.max(128),
  skillScope: z.enum(['builtin', 'cloud', 'project']),
  productionProfile: z.enum(SCRIPT_SPLIT_PRODUCTION_PROFILES),
  sourceHash: sha256Digest,
})

/**
 * An episode holds its documents whole, but its characters, scenes and props only as ids, so
 * several episodes can share a card without copying it. The schema checks the form of these ids,
 * not that a card exists for each.
 */
const episode = z.strictObject({
  chapterId: nonEmptyId,
  title: text.max(1024),
  summary: text,
  scriptText: text,
  scriptHash: sha256Digest,
  splitDocuments: z.array(splitDocument),
  characterIds: ids,
  sceneIds: ids,
  propIds: ids,
})

const appearanceVariant = z.strictObject({
  id: nonEmptyId,
  name: entityName,
  kind: z.enum(APPEARANCE_KINDS),
  isBase: z.boolean(),
  stableTraits: text,
  deltaDescription: text,
  generationPrompt: text,
  sourceChapterIds: ids,
  sourceSceneRefs: ids,
  images,
})

/**
 * `voiceReference` must be present even for a character without a voice, which says `null`.
 * `baseAppearanceId` may be empty, which leaves room for a character that has no variants.
 */
const character = z.strictObject({
  id: nonEmptyId,
  name: entityName,
  role: text,
  description: text,
  appearanceDescription: text,
  baseAppearanceId: text,
  appearanceVariants: z.array(appearanceVariant),
  tags: texts,
  images,
  voiceReference: vqCanvasVoiceReferenceSchema.nullable(),
})

/**
 * A bare set of fields, not a schema: it is spread into the two strict objects below. Each of them
 * refuses the field that only the other has, so a scene with a `storyFunction` fails.
 */
const entity = { id: nonEmptyId, name: entityName, type: text, description: text, visualDescription: text }
const scene = z.strictObject({ ...entity, familyId: text, tags: texts, images })
const prop = z.strictObject({ ...entity, storyFunction: text, tags: texts, images })

/** One chapter of a short drama with all that its pictures are made from. */
export const vqCanvasShortDramaExportSchema = z.strictObject({
  version: z.literal(1),
  brand: z.literal('vq-canvas'),
  projectId: nonEmptyId,
  projectTitle: text.trim().min(1).max(512),
  projectKind: z.literal('short-drama'),
  chapterId: nonEmptyId,
  chapterTitle: text.trim().min(1).max(1024),
  exportedAt: isoTimestamp,
  sourceHash: sha256Digest,
  visualStyleProfile: z.unknown(),
  episodes: z.array(episode),
  characters: z.array(character),
  scenes: z.array(scene),
  props: z.array(prop),
})

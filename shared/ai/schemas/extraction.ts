/*
 * Describes the JSON in which characters, scenes and props are reported after being extracted from
 * a text. Small shared pieces for evidence, source references and confidence are built into one
 * schema per entity, and those into one reply schema per extraction. The strict character and
 * scene schemas are derived from the plain ones, so a member added to an entity reaches both.
 */
import { APPEARANCE_KINDS, CHARACTER_IMPORTANCES, LIFE_STAGES } from '@shared/characters/types'
import { ASSET_IMPORTANCES } from '@shared/scenes/types'
import { z } from 'zod'
import { text, textFields, texts } from './fields'

/**
 * No range is set, so 85 passes as well as 0.85.
 */
const confidence = z.number()
const basis = z.enum(['explicit', 'inferred', 'unspecified'])
/**
 * An empty list passes, but a missing one does not; the same holds for the source references.
 */
const evidence = z.array(z.object(textFields('chapterTitle', 'snippet')))
const sourceRefs = z.array(z.object(textFields('chapterTitle', 'snippet', 'reason')))

/** Only an explicit false says that more is to be found. */
const complete = z.boolean().optional()

const character = z.object({
  ...textFields('name', 'role', 'description'),
  assetKind: z.enum(['individual', 'crowd']).optional(),
  aliases: texts,
  tags: texts,
  ageProfile: z.object({ lifeStage: z.enum(LIFE_STAGES), ageDescription: text, basis, evidence, confidence }),
  voiceProfile: z.object({ ...textFields('description', 'sampleText'), basis, evidence, confidence }),
  evidence,
  firstSeenTitle: text,
  chapterTitles: texts,
  appearanceCount: z.number(),
  confidence,
  importance: z.enum(CHARACTER_IMPORTANCES),
})

const appearance = z.object({
  ...textFields('characterName', 'name'),
  kind: z.enum(APPEARANCE_KINDS),
  ...textFields('stableTraits', 'deltaDescription', 'generationPrompt'),
  evidence,
  confidence,
})

/**
 * Appearances stand beside the characters, not inside them, and are tied to them only by the text
 * in characterName. Nothing here checks that such a character is in the list.
 */
export const characterExtractionSchema = z.object({
  complete,
  characters: z.array(character),
  appearances: z.array(appearance),
})

const blueprintSpace = z.object({
  ...textFields('id', 'name', 'role', 'position'),
  connectedTo: texts,
  entrances: texts,
  keyProps: texts,
  materialRules: texts,
})

const sceneFamily = z.object({
  ...textFields('name', 'description', 'sharedVisualRules'),
  spatialBlueprint: z.object({
    ...textFields('layoutPrompt', 'spatialRules', 'materialContinuityRules'),
    spaces: z.array(blueprintSpace),
  }),
  baseSceneName: text,
  sourceRefs,
})

/**
 * A reply may leave out assetCode and generateAssetImage; the strict form below demands both.
 */
const scene = z.object({
  assetCode: text.optional(),
  generateAssetImage: z.boolean().optional(),
  ...textFields('name', 'type', 'description', 'familyName', 'familyRole'),
  assetState: z.object({
    stateLabel: text,
    isBaseState: z.boolean(),
    ...textFields('baseSceneName', 'inheritedFromSceneName', 'plotPhase', 'timeState'),
    ...textFields('spatialArrangement', 'livingStandard', 'productionUse'),
  }),
  firstSeenTitle: text,
  chapterTitles: texts,
  tags: texts,
  sourceRefs,
  evidence,
  importance: z.enum(ASSET_IMPORTANCES),
  confidence,
})

export const sceneExtractionSchema = z.object({ complete, sceneFamilies: z.array(sceneFamily), scenes: z.array(scene) })

// The strict forms have no optional members.
export const strictCharacterExtractionSchema = characterExtractionSchema
  .extend({ characters: z.array(character.required()) })
  .required()
/**
 * required() reaches only the members of the object it is called on. The scenes inside the array
 * therefore need their own call, while the outer one makes complete mandatory. An optional member
 * nested deeper, such as one in assetState, would stay optional.
 */
export const strictSceneExtractionSchema = sceneExtractionSchema
  .extend({ scenes: z.array(scene.required()) })
  .required()

const prop = z.object({
  name: text,
  matchedPropId: text.optional(),
  identityEvidence: text.optional(),
  canonicalNameEvidence: text.optional(),
  aliases: texts,
  ...textFields('type', 'description', 'visualDescription', 'storyFunction', 'currentState', 'firstSeenTitle'),
  chapterTitles: texts,
  ...textFields('sceneName', 'holderName'),
  tags: texts,
  appearances: z.array(z.object(textFields('chapterTitle', 'snippet', 'sceneName', 'holderName', 'state', 'function'))),
  evidence,
  importance: z.enum(ASSET_IMPORTANCES),
  confidence,
})

/**
 * Props carry no complete flag, and z.object drops unknown keys by default, so one sent along
 * would not survive parsing.
 */
export const propExtractionSchema = z.object({ props: z.array(prop) })

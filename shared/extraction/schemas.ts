import { text, textFields, texts } from '@shared/ai/schema-fields'
import { APPEARANCE_KINDS, CHARACTER_FORMS, CHARACTER_IMPORTANCES, LIFE_STAGES } from '@shared/characters/types'
import { ASSET_IMPORTANCES } from '@shared/scenes/types'
import { z } from 'zod'

const confidence = z.number()
const basis = z.enum(['explicit', 'inferred', 'unspecified'])

/** Only an explicit false says that more is to be found. */
const complete = z.boolean().optional()

const blueprintSpace = z.object({
  ...textFields('id', 'name', 'role', 'position'),
  connectedTo: texts,
  entrances: texts,
  keyProps: texts,
  materialRules: texts,
})

/** The three places in which a record points at the text. */
interface EvidenceForm {
  evidence: z.ZodType
  sourceRef: z.ZodType
  propAppearance: z.ZodType
}

export const SOURCE_REF_FIELDS = textFields('reason')
export const PROP_APPEARANCE_FIELDS = textFields('sceneName', 'holderName', 'state', 'function')

export function extractionSchemasWith<Form extends EvidenceForm>(form: Form) {
  const evidence = z.array<Form['evidence']>(form.evidence)
  const sourceRefs = z.array<Form['sourceRef']>(form.sourceRef)

  const character = z.object({
    ...textFields('name', 'role', 'description'),
    assetKind: z.enum(['individual', 'crowd']).optional(),
    aliases: texts,
    tags: texts,
    form: z.enum(CHARACTER_FORMS).optional(),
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

  const sceneFamily = z.object({
    ...textFields('name', 'description', 'sharedVisualRules'),
    spatialBlueprint: z.object({
      ...textFields('layoutPrompt', 'spatialRules', 'materialContinuityRules'),
      spaces: z.array(blueprintSpace),
    }),
    baseSceneName: text,
    sourceRefs,
  })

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
    appearances: z.array<Form['propAppearance']>(form.propAppearance),
    evidence,
    importance: z.enum(ASSET_IMPORTANCES),
    confidence,
  })

  return {
    characters: z.object({ complete, characters: z.array(character), appearances: z.array(appearance) }),
    scenes: z.object({ complete, sceneFamilies: z.array(sceneFamily), scenes: z.array(scene) }),
    props: z.object({ props: z.array(prop) }),
  }
}

const quote = z.object(textFields('chapterTitle', 'snippet'))

export const {
  characters: characterExtractionSchema,
  scenes: sceneExtractionSchema,
  props: propExtractionSchema,
} = extractionSchemasWith({
  evidence: quote,
  sourceRef: quote.extend(SOURCE_REF_FIELDS),
  propAppearance: quote.extend(PROP_APPEARANCE_FIELDS),
})

// The strict forms have no optional members.
export const strictCharacterExtractionSchema = characterExtractionSchema
  .extend({ characters: z.array(characterExtractionSchema.shape.characters.element.required()) })
  .required()
export const strictSceneExtractionSchema = sceneExtractionSchema
  .extend({ scenes: z.array(sceneExtractionSchema.shape.scenes.element.required()) })
  .required()

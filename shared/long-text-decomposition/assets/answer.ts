import { z } from 'zod'
import { text, texts } from '../../ai/schema-fields'
import { LIFE_STAGES } from '../../characters/types'
import { inSpellingOf } from '../../text/flexible-range'
import { parseLongTextModelJson } from '../model-json'
import { simpleAssetSchema } from '../reading/simple'
import { type EntityRegistry, labelsOf } from '../registry/types'

const assetRow = simpleAssetSchema.extend({
  /** The name of the author's card that it is. */
  known: text.optional(),
  role: text.optional(),
  age: text.optional(),
  lifeStage: z.enum(LIFE_STAGES).optional(),
  ageSource: text.optional(),
  voice: text.optional(),
  voiceSource: text.optional(),
  type: text.optional(),
  holder: text.optional(),
  scene: text.optional(),
  storyFunction: text.optional(),
  currentState: text.optional(),
  importance: z.enum(['main', 'supporting', 'core', 'recurring', 'minor']).optional(),
  tags: texts.optional(),
})

/** `sources`, `ageSource` and `voiceSource` name observations. */
export type AssetRow = z.infer<typeof assetRow>

export const simpleAssetIntegrationSchema = z.object({ assets: z.array(assetRow) })

export function readAssetRows(answer: unknown, { mentions }: EntityRegistry): AssetRow[] {
  const names = mentions.flatMap(labelsOf).join('\n')
  return simpleAssetIntegrationSchema.parse(inSpellingOf(names, parseLongTextModelJson(answer))).assets
}

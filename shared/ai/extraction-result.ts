import { asRecord } from '@shared/values'
import type { AiGenerationResult } from './generation'

/** The members of a task handler that read an extraction's reply. */
interface ExtractionReader<Input> {
  name: string
  normalize(text: string, input: Input): object
  finalizeWithInput?(result: object, input: Input): object | undefined
  preserveTruncatedExtraction?(result: object): object
}

/** Characters and scenes survive a cut reply: their engine asks again for a smaller piece of text. */
function emptyRoster(task: string): object | undefined {
  if (task === 'fulltext-character-extract') {
    return { characters: [], appearances: [], rawCharacterCount: 0, rawAppearanceCount: 0 }
  }
  if (task === 'fulltext-scene-extract') return { scenes: [], sceneFamilies: [], rawSceneCount: 0, rawFamilyCount: 0 }
  return undefined
}

export function normalizeAssetExtractionResult<Input>(
  handler: ExtractionReader<Input>,
  generation: AiGenerationResult,
  input: Input,
): object {
  const wasCut = generation.finishReason === 'length'
  const roster = emptyRoster(handler.name)
  let result: object
  try {
    result = handler.normalize(generation.text, input)
  } catch (error) {
    if (!wasCut || !roster) throw error
    result = roster
  }
  if (roster && (wasCut || asRecord(result).truncated === true)) {
    result = { ...result, complete: false, truncated: true }
  }
  if (wasCut) result = handler.preserveTruncatedExtraction?.(result) ?? result
  return handler.finalizeWithInput?.(result, input) ?? result
}

import { normalizeAssetExtractionResult } from '@shared/ai/extraction-result'
import type { AiTaskHandler } from '@shared/ai/handler'
import { replyInForm } from '@shared/ai/reply-form'
import type { AiTaskContext } from '@shared/ai/types'
import type { AssetExtractionResult } from '../run/types'
import { characterExtractionHandler } from './character-task'
import { propExtractionHandler } from './prop-task'
import { sceneExtractionHandler } from './scene-task'

const HANDLERS: AiTaskHandler[] = [characterExtractionHandler, sceneExtractionHandler, propExtractionHandler]

/** What the runner makes of a model's reply. A reply that is no text is sent as JSON. */
export function readReply(task: string, context: AiTaskContext, reply: unknown, isCut = false): AssetExtractionResult {
  const input = {
    context,
    skills: [],
    capabilityPreamble: { system: '', user: '' },
    skillsBlock: '',
    knowledgeBlock: '',
  }
  const handler = HANDLERS.find(({ name }) => name === task)!
  const written = typeof reply === 'string' ? reply : JSON.stringify(reply)
  const text = replyInForm(written, handler.buildPrompt(input).form)
  return normalizeAssetExtractionResult(handler, { text, finishReason: isCut ? 'length' : 'stop' }, input)
}

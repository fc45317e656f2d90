import type { ModelPort } from '@main/ports/model'
import { extractJsonObjectWithMeta } from '@shared/ai/extract-json'
import { replyInForm } from '@shared/ai/reply-form'
import type { AiTaskSettings, PromptPair } from '@shared/ai/types'
import { readStateDelta, STATE_DELTA_SKELETON, type StoryStateDelta } from '@shared/story-state/delta'
import { formatStoryStateForPrompt } from '@shared/story-state/prompt-text'
import type { StoryStateContext } from '@shared/story-state/types'

const MAX_DELTA_TOKENS = 1500

const SKELETON_LINES = Object.entries(STATE_DELTA_SKELETON).map(([key, form]) => `  "${key}": ${JSON.stringify(form)}`)

const SYSTEM_TEXT = [
  '你是状态变更提取器。根据小说章节正文和当前世界状态，提取本章发生的所有状态变更。',
  '只输出纯JSON，不要解释。JSON结构：',
  `{\n${SKELETON_LINES.join(',\n')}\n}`,
  '只包含实际发生变更的字段，无变更的字段省略。角色ID使用角色名称。',
].join('\n')

export type ExtractingModel = Pick<ModelPort, 'aiGenerateTextWithUsage' | 'log'>

export interface ExtractedDelta {
  delta: StoryStateDelta
  /** The reply was cut or broken, and the delta holds only what came before that. */
  isPartial: boolean
}

function buildPrompt(chapterText: string, before: StoryStateContext): PromptPair {
  const state = formatStoryStateForPrompt(before) || '（空）'
  return {
    system: SYSTEM_TEXT,
    user: `当前世界状态：\n${state}\n\n本章正文：\n${chapterText}\n\n请提取本章的状态变更JSON：`,
  }
}

/** Asks the model what a chapter changed. Throws when the call fails or the reply holds no JSON. */
export async function extractStateDelta(
  model: ExtractingModel,
  { settings, text, signal }: { settings: AiTaskSettings; text: string; signal?: AbortSignal },
  before: StoryStateContext,
): Promise<ExtractedDelta> {
  const prompt = buildPrompt(text, before)
  const reply = await model.aiGenerateTextWithUsage(settings, prompt, MAX_DELTA_TOKENS, signal)
  const { data, salvaged } = extractJsonObjectWithMeta(replyInForm(reply.text, prompt))
  return { delta: readStateDelta(data), isPartial: salvaged || reply.finishReason === 'length' }
}

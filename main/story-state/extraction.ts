import type { ModelPort } from '@main/ports/model'
import { extractJsonObjectWithMeta } from '@shared/ai/extract-json'
import { blocks } from '@shared/ai/prompt-layout'
import { assertNotRefused } from '@shared/ai/reply-checks'
import { replyInForm } from '@shared/ai/reply-form'
import type { AiTaskSettings, PromptPair } from '@shared/ai/types'
import type { AiRunUsage } from '@shared/knowledge/types'
import { NORMAL_STATE } from '@shared/story-state/characters'
import { readStateDelta, STATE_DELTA_SKELETON, type StoryStateDelta } from '@shared/story-state/delta'
import { formatStoryStateForPrompt } from '@shared/story-state/prompt-text'
import type { StoryStateContext } from '@shared/story-state/types'
import { withoutAuthorNote } from '@shared/text/author-note'

/** Five people in indented JSON take 3,000. */
const MAX_DELTA_TOKENS = 8000

const SKELETON_LINES = Object.entries(STATE_DELTA_SKELETON).map(([key, form]) => `  "${key}": ${JSON.stringify(form)}`)

const SYSTEM_TEXT = [
  '你是状态变更提取器。根据小说章节正文和当前世界状态，提取本章发生的所有状态变更。',
  '只输出纯JSON，不要解释。JSON结构：',
  `{\n${SKELETON_LINES.join(',\n')}\n}`,
  '只包含实际发生变更的字段，无变更的字段省略。角色ID使用角色名称。',
  `伤病痊愈、心情平复时写“${NORMAL_STATE}”，留空表示没有变化。`,
  `physical_state 写本章结束时的全部伤病：没有痊愈的旧伤和终身的伤残（如失明、断肢）每次一并写上，不能写“${NORMAL_STATE}”；人死了写“死亡”。`,
  '角色一律按故事当下的状况记录：回忆、梦境、幻想、谎言里的位置、年龄、身体、能力和生死都不算变更；回忆揭示的事写进 new_knowledge。',
  '交出的物品、完成的目标、化解的矛盾、推进或回收的伏笔，照抄当前世界状态里的名称或编号；新埋的伏笔用那里没有的编号。',
].join('\n')

export type ExtractingModel = Pick<ModelPort, 'aiGenerateTextWithUsage' | 'log'>

interface ExtractedDelta {
  delta: StoryStateDelta
  /** The reply was cut or broken, and the delta holds only what came before that. */
  isPartial: boolean
}

const RECORDED = '本章上次记录的变更（正文仍然这样写的，照抄其中的编号、名称和说法；正文已经不这样写的，不再列出）：'

interface ReadChapter {
  settings: AiTaskSettings
  text: string
  signal?: AbortSignal
  onUsage?(usage: AiRunUsage | undefined): void
  /** Of an earlier reading. */
  recorded?: string
}

function buildPrompt({ settings, text, recorded }: ReadChapter, before: StoryStateContext): PromptPair {
  const state = formatStoryStateForPrompt(before, true, settings.writingRuntime?.contextWindow) || '（空）'
  return {
    system: SYSTEM_TEXT,
    user: blocks(
      `当前世界状态：\n${state}`,
      recorded && `${RECORDED}\n${recorded}`,
      `本章正文：\n${withoutAuthorNote(text)}`,
      '请提取本章的状态变更JSON：',
    ),
  }
}

/** Asks the model what a chapter changed. Throws when the call fails or the reply holds no JSON. */
export async function extractStateDelta(
  model: ExtractingModel,
  chapter: ReadChapter,
  before: StoryStateContext,
): Promise<ExtractedDelta> {
  const { settings, signal } = chapter
  const prompt = buildPrompt(chapter, before)
  const reply = await model.aiGenerateTextWithUsage(settings, prompt, MAX_DELTA_TOKENS, signal)
  chapter.onUsage?.(reply.usage)
  assertNotRefused(reply.text)
  const { data, salvaged } = extractJsonObjectWithMeta(replyInForm(reply.text, STATE_DELTA_SKELETON))
  return { delta: readStateDelta(data), isPartial: salvaged || reply.finishReason === 'length' }
}

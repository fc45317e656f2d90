// The prompt for image models that read only a short text.
import { SCENE_CLEAN_PLATE_RULE } from '@shared/visual-style/asset-prompts/surfaces'

const MIDJOURNEY_SCENE_PROMPT_SCENE_BUDGET = 1100
const MIDJOURNEY_SCENE_PROMPT_STYLE_BUDGET = 800
const MIDJOURNEY_SCENE_PROMPT_MAX_CHARS = 2000
const SENTENCE_END = /[。！!？?;；]/

/** Counts code points, and ends with a whole sentence where that costs little. */
export function truncatePromptSection(text: string, budget: number): string {
  const characters = [...text]
  if (characters.length <= budget) return text
  const limit = Math.max(1, budget - 1)
  const candidate = characters.slice(0, limit)
  const end = candidate.findLastIndex((character) => SENTENCE_END.test(character))
  const kept = end >= Math.floor(limit * 0.6) ? candidate.slice(0, end + 1) : candidate
  return `${kept.join('').trim()}…`
}

/** Two hyphens would begin a parameter of the model. */
const normalizePromptSection = (text: string) => text.replace(/-{2,}/g, '-').replace(/\s+/g, ' ').trim()

export function buildMidjourneyScenePrompt(input: { scenePrompt: string; stylePrompt: string }): string {
  const sceneBudget = MIDJOURNEY_SCENE_PROMPT_SCENE_BUDGET - SCENE_CLEAN_PLATE_RULE.length - 1
  const scene = truncatePromptSection(normalizePromptSection(input.scenePrompt), sceneBudget)
  const style = truncatePromptSection(normalizePromptSection(input.stylePrompt), MIDJOURNEY_SCENE_PROMPT_STYLE_BUDGET)
  const sections = [
    scene && `无人物场景提示词：${scene}\n${SCENE_CLEAN_PLATE_RULE}`,
    style && `画面风格提示词：${style}`,
  ]
  return truncatePromptSection(sections.filter(Boolean).join('\n\n'), MIDJOURNEY_SCENE_PROMPT_MAX_CHARS)
}

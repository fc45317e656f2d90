import type { CoverWorkbenchHistoryItem } from '@shared/projects/types'
import { resolveGenreStyle } from './genre-styles'

const PROMPT_TITLE_SUFFIX = '｜封面提示词'

export interface CoverInputs {
  bookTitle: string
  genre: string
  targetPlatform: string
  authorName: string
  extraNotes: string
}

export interface CoverPromptWorkbenchResult {
  title: string
  summary: string
  prompt: string
  keywords: string[]
}

const LITERARY = 'minimalist literary style, subtle atmosphere, clean composition with negative space'
const GENERAL_KEYWORDS =
  'polished commercial web novel cover, dramatic focal point, readable typography, strong genre signal'

const PLATFORM_STYLE_MAP: [key: string, platformLabel: string, styleKeywords: string][] = [
  ['番茄', '番茄小说', 'vibrant saturated colors, eye-catching, bold contrast, popular mass-market style'],
  ['起点', '起点中文网', 'polished refined style, detailed illustration, epic cinematic composition'],
  ['晋江', '晋江文学城', 'dreamy ethereal aesthetic, soft pastel tones, elegant romantic style'],
  ['盐言', '知乎盐言', LITERARY],
  ['知乎', '知乎盐言', LITERARY],
  ['七猫', '七猫小说', 'striking high-impact, vivid dramatic colors, attention-grabbing'],
  ['刺猬猫', '刺猬猫', 'anime illustration style, vibrant colorful, detailed character art'],
]

export function resolvePlatformStyle(targetPlatform: string): { platformLabel: string; styleKeywords: string } {
  const row = PLATFORM_STYLE_MAP.find(([key]) => targetPlatform.includes(key))
  if (row) return { platformLabel: row[1], styleKeywords: row[2] }
  return { platformLabel: targetPlatform.trim() || '通用中文网文平台', styleKeywords: GENERAL_KEYWORDS }
}

export function createWorkbenchInput(typed: CoverInputs): CoverInputs {
  return {
    bookTitle: typed.bookTitle.trim(),
    genre: typed.genre.trim(),
    targetPlatform: typed.targetPlatform.trim(),
    authorName: typed.authorName.trim(),
    extraNotes: typed.extraNotes.trim(),
  }
}

export function buildWorkbenchFingerprint(typed: CoverInputs): string {
  return JSON.stringify(createWorkbenchInput(typed))
}

/** The warning about the first input that is missing. */
export function missingInputWarning(typed: CoverInputs): string | undefined {
  const { bookTitle, genre, targetPlatform } = createWorkbenchInput(typed)
  if (!bookTitle) return '请先填写书名，再生成封面。'
  if (!genre) return '请先选择或填写题材，再生成封面。'
  return targetPlatform ? undefined : '请先选择目标平台，再生成封面。'
}

export function buildCoverPromptWorkbenchResult(typed: CoverInputs): CoverPromptWorkbenchResult {
  const input = createWorkbenchInput(typed)
  const title = input.bookTitle || '未命名作品'
  const genre = input.genre || '通用网文'
  const notes = input.extraNotes
  const { platformLabel, styleKeywords } = resolvePlatformStyle(input.targetPlatform)
  const style = resolveGenreStyle(genre)
  // He may want no figure at all.
  const unlessAsked = notes && ' (only where the art direction leaves it open)'
  const sentences = [
    notes && `Art direction: ${notes}. It comes before everything below; leave out whatever contradicts it.`,
    `Chinese web novel cover design for "${title}".`,
    `${styleKeywords}.`,
    `${style.visualKeywords}.`,
    `Title text "${title}" at top center in ${style.titleStyle}.`,
    `Author name "${input.authorName || '作者名待定'}" at bottom center in ${style.authorStyle}.`,
    `Color palette: ${style.palette}.`,
    `Character direction${unlessAsked}: ${style.characterDirection}.`,
    `Background direction${unlessAsked}: ${style.backgroundDirection}.`,
    'No direct benchmark references provided; build a commercially readable cover with strong genre clarity.',
    'Professional book cover, high detail digital painting, portrait 2:3 ratio, strong readability, no watermark.',
    'Based on story-cover skill v1.0.0 prompt formula.',
  ]
  const facts = [
    `平台：${platformLabel}`,
    `题材：${genre}`,
    `封面重心：${style.characterDirection}`,
    notes && `补充要求：${notes}`,
  ]
  return {
    title: `${title}${PROMPT_TITLE_SUFFIX}`,
    summary: facts.filter(Boolean).join('｜'),
    prompt: sentences.filter(Boolean).join(' '),
    keywords: [title, genre, platformLabel, '封面提示词', 'story-cover'],
  }
}

export function inputsOfHistoryItem(item: CoverWorkbenchHistoryItem): CoverInputs {
  const { promptTitle, genre, targetPlatform, authorName, extraNotes } = item
  const bookTitle = promptTitle.endsWith(PROMPT_TITLE_SUFFIX)
    ? promptTitle.slice(0, -PROMPT_TITLE_SUFFIX.length)
    : promptTitle
  return { bookTitle, genre, targetPlatform, authorName, extraNotes }
}

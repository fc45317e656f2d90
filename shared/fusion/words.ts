// How the studio speaks of episodes and outlines, and its rules for generated texts.

import { wordsIn } from '@shared/outline/word-targets'
import { cleanEpisodeTitleBody, normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { clamp } from '@shared/values'
import type { FusionWorkspaceState } from './types'

type ProjectKind = FusionWorkspaceState['projectKind']

export interface FusionWords {
  unit: '章' | '集'
  outline: string
  outlineShort: string
  groupWord: string
}

const WORDS: Record<ProjectKind, FusionWords> = {
  novel: { unit: '章', outline: '章节大纲', outlineShort: '章纲', groupWord: '十章组' },
  'short-drama': { unit: '集', outline: '分集大纲', outlineShort: '集纲', groupWord: '十集组' },
}

export const fusionWords = (kind: ProjectKind): FusionWords => WORDS[kind]

const SCRIPT_LENGTH = { min: 800, max: 1000 }

/** The title of a generated outline, with the number of its episode. */
export function normalizeGeneratedTitle(kind: ProjectKind, episodeNumber: number, title: string): string {
  if (kind !== 'novel') return normalizeShortDramaEpisodeTitle(title, episodeNumber)
  return `第${episodeNumber}章：${cleanEpisodeTitleBody(title) || '剧情节点'}`
}

export function normalizeGeneratedWordTarget(kind: ProjectKind, value: unknown): string {
  const count = Number(wordsIn(value))
  return String(kind === 'novel' ? clamp(count || 3000, 2000, 4000) : count || 1000)
}

/** Counts Chinese characters alone, without punctuation. */
export function adaptationScriptLengthWarning(screenplay: string): string[] {
  const count = screenplay.match(/[\u3400-\u9fff]/g)?.length ?? 0
  if (count >= SCRIPT_LENGTH.min && count <= SCRIPT_LENGTH.max) return []
  return [`本集约${count}个中文字符，目标为800-1000字，内容偏${count < SCRIPT_LENGTH.min ? '短' : '长'}。`]
}

import type { ProjectKind } from './types'

const UNIT_WORDS = {
  novel: { work: '小说', unit: '章节', counter: '章', volume: '分卷', volumeCounter: '卷', outline: '大纲' },
  'short-drama': { work: '短剧', unit: '分集', counter: '集', volume: '分组', volumeCounter: '组', outline: '集纲' },
} as const

export type UnitWords = (typeof UNIT_WORDS)[ProjectKind]

/** What a project of this kind calls its parts. */
export function unitWordsOf(kind: ProjectKind = 'novel'): UnitWords {
  return UNIT_WORDS[kind]
}

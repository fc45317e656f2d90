import type { ProjectKind } from '@shared/projects/types'

/** What a kind of project calls its parts. */
export interface UnitWords {
  /** 章节 */
  unit: string
  /** 章, after a number or 本 */
  counter: '章' | '集'
  /** 分卷 */
  volume: string
  /** 卷 */
  volumeCounter: string
  /** 大纲节点 */
  outlineItem: string
  /** 大纲 or 集纲 */
  outline: string
}

const NOVEL: UnitWords = {
  unit: '章节',
  counter: '章',
  volume: '分卷',
  volumeCounter: '卷',
  outlineItem: '大纲节点',
  outline: '大纲',
}
const DRAMA: UnitWords = {
  unit: '分集',
  counter: '集',
  volume: '分组',
  volumeCounter: '组',
  outlineItem: '分集集纲',
  outline: '集纲',
}

export function unitWordsOf(kind: ProjectKind | undefined): UnitWords {
  return kind === 'short-drama' ? DRAMA : NOVEL
}

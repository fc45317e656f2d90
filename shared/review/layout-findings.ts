import { classifyScriptLine } from '@shared/short-drama/script-lines'
import type { ShortDramaReviewFinding } from './types'

export const ABOUT_EPISODE_TITLE = /集标题|开篇标题/
const ABOUT_REAL_DEFECT = /缺场|场号(?:重复|冲突|错位)|集号(?:错误|冲突|错位)|无法识别|无法执行|正文不完整/
const ABOUT_SCENE_HEADER = /场号|场次|场景头|格式|规范|日夜|内外|地点顺序/

export const isSceneHeader = (line: string): boolean => classifyScriptLine(line.trim()) === 'scene'

/** A mere taste in how titles and scene headers are laid out. It changes nothing on the set, and makes no card. */
export function isNonActionableReviewFormatFinding(
  finding: Pick<ShortDramaReviewFinding, 'category' | 'title' | 'explanation' | 'sourceText'>,
): boolean {
  const text = `${finding.title}\n${finding.explanation}`
  if (finding.category !== 'format' || ABOUT_REAL_DEFECT.test(text)) return false
  return ABOUT_EPISODE_TITLE.test(text) || (isSceneHeader(finding.sourceText) && ABOUT_SCENE_HEADER.test(text))
}

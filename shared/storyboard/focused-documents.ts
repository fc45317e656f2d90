// The document of a focused run as it grows: plan, checkpoints, what each batch adds, and the finished whole.
import { findSelfCheckHeading, splitStoryboardVideoBlocks, twoDigits } from './segments'
import { parseStoryboardShotLayout } from './shots'
import { collapseEmptyLines, joinSections, splitNotice, stripSplitNotices } from './split-notices'

export interface StoryboardSegmentBatchOutput {
  videosMarkdown: string
  /** Empty except in the final batch. */
  selfCheckMarkdown: string
  extractedVideos: { video: number; block: string }[]
}

/** Its group is the plan's JSON. */
export const PLAN_COMMENT_PATTERN = /<!--\s*VQ_STORYBOARD_PLAN_JSON([\s\S]*?)-->/i

export function stripFocusedCheckpointNotices(content: string): string {
  return collapseEmptyLines(stripSplitNotices(content, 'focused').replace(PLAN_COMMENT_PATTERN, ''))
}

const listed = (videos: readonly number[]) => videos.map(twoDigits).join('、')

/** Throws unless the reply holds the expected segments, each with readable shots. Those of another batch are left out. */
export function extractStoryboardSegmentBatchOutput(
  rawOutput: string,
  expectedVideoNumbers: readonly number[],
  isFinalBatch: boolean,
): StoryboardSegmentBatchOutput {
  const text = stripFocusedCheckpointNotices(rawOutput)
  const found = splitStoryboardVideoBlocks(text).map(({ video, block }) => ({ video, block }))
  const extractedVideos = found.filter(({ video }) => expectedVideoNumbers.includes(video))
  const expected = listed(expectedVideoNumbers)
  if (!found.length) throw new Error(`阶段2批次输出缺少“## 视频编号”分镜块（期望视频 ${expected}）。`)
  for (const { video, block } of extractedVideos) {
    const { shots, malformed } = parseStoryboardShotLayout(block)
    if (!shots.length || malformed) throw new Error(`视频编号 ${twoDigits(video)} 缺少有效镜头块或历史镜头表。`)
  }
  if (listed(extractedVideos.map(({ video }) => video)) !== expected) {
    const actual = listed(found.map(({ video }) => video))
    throw new Error(`阶段2批次输出视频编号不匹配：期望 ${expected}，实际输出 ${actual}。`)
  }

  const selfCheck = isFinalBatch ? findSelfCheckHeading(text) : undefined
  return {
    videosMarkdown: joinSections(...extractedVideos.map(({ block }) => block)),
    selfCheckMarkdown: selfCheck === undefined ? '' : text.slice(selfCheck).trim(),
    extractedVideos,
  }
}

export function buildFocusedBatchCheckpointMarkdown(
  planMarkdown: string,
  blocks: readonly string[],
  completedCount: number,
  totalVideos: number,
  nextBatchDescription: string,
): string {
  const notice = splitNotice('focused', `已完成 ${completedCount}/${totalVideos} 段，${nextBatchDescription}`)
  return joinSections(stripFocusedCheckpointNotices(planMarkdown), ...blocks, notice)
}

/** Ticks only what the program itself has checked. */
export function programSelfCheck(segmentCount: number, checked: string): string {
  return [
    '## 自检',
    '',
    `- [x] 本稿共完成 ${segmentCount} 个连续视频分镜段，章节边界与视频编号连续。`,
    `- [x] ${checked}`,
    '- [ ] 内容、对白与声音连续性：未由末批作者自述，待后续独立软校验与实测核对。',
    '- [ ] 配音实际耗时与成片连续观看体验：未由末批作者自述，待后续独立软校验与实测核对。',
  ].join('\n')
}

export function assembleFocusedStoryboardDocument(
  planMarkdown: string,
  blocks: readonly string[],
  selfCheckMarkdown = '',
): string {
  const segments = blocks.map(stripFocusedCheckpointNotices).filter(Boolean)
  const selfCheck =
    stripFocusedCheckpointNotices(selfCheckMarkdown) ||
    programSelfCheck(segments.length, '已按本次聚焦分段路由逐批生成并校验镜头表结构。')
  return joinSections(stripFocusedCheckpointNotices(planMarkdown), ...segments, selfCheck)
}

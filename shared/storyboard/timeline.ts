import { twoDigits } from './segments'
import { parseStoryboardPlanAShots, type StoryboardShot, type StoryboardShotLayout } from './shots'

interface StoryboardTimeline {
  /** The shots' texts; empty when there is a `reason`. */
  timeline: string[]
  reason?: string
}

const TOLERANCE_SECONDS = 0.001

function isSameTime(a: number, b: number): boolean {
  return Math.abs(a - b) <= TOLERANCE_SECONDS
}

/** Where the spans end when they follow each other from `from` without gap or overlap; else nothing. */
function contiguousEnd(spans: readonly { start?: number; end?: number }[], from: number): number | undefined {
  let expected = from
  for (const { start = Number.NaN, end = Number.NaN } of spans) {
    if (!isSameTime(start, expected) || !Number.isFinite(end) || end <= start) return undefined
    expected = end
  }
  return expected
}

/** The seconds that a text such as "30", "约30秒", "12.5s" or "30 秒，共 10 镜" declares. */
export function storyboardDuration(text: string): number | undefined {
  const seconds = Number(/^约?\s*(\d+(?:\.\d+)?)\s*(?:秒|s)?\s*(?:$|\.$|[。，,；;（(｜|/])/i.exec(text.trim())?.[1])
  return Number.isFinite(seconds) && seconds > 0 ? seconds : undefined
}

export function storyboardTimelineIssue(shots: readonly StoryboardShot[], total: number): string | undefined {
  if (shots[0]?.start === undefined) return undefined
  const end = contiguousEnd(shots, 0)
  if (end === undefined) return '镜头时间轴必须从0秒开始连续，起止时间码不能重叠或留空。'
  return isSameTime(end, total) ? undefined : `镜头时间轴末拍${end}秒，应闭合到总时长${total}秒。`
}

function nodesCoverShot({ nodes = [], invalidNode, start = 0, end = 0 }: StoryboardShot): boolean {
  const nodesEnd = contiguousEnd(nodes, start)
  return !invalidNode && nodes.length > 0 && nodesEnd !== undefined && isSameTime(nodesEnd, end)
}

function shotIssue(shot: StoryboardShot, index: number): string | undefined {
  if (shot.number !== index + 1) return `镜号 ${shot.number} 不连续，应为 ${index + 1}。`
  if (!nodesCoverShot(shot)) return `镜头${twoDigits(shot.number)}缺少合法的时码节点，或节点时间码未连续覆盖该镜。`
  return undefined
}

function layoutIssue({ shots, malformed }: StoryboardShotLayout, declaredTotal: string): string | undefined {
  if (malformed) return '方案 A 镜头标题的时间码无效、缺少正文或混排镜头表。'
  const total = storyboardDuration(declaredTotal)
  if (total === undefined) return '方案 A 缺少有效的总时长。'
  return storyboardTimelineIssue(shots, total) ?? shots.map(shotIssue).find(Boolean)
}

/** Nothing when the segment is not written as plan A. */
export function parseStoryboardTimeline(
  block: string,
  declaredTotal: string,
  layout = parseStoryboardPlanAShots(block),
): StoryboardTimeline | undefined {
  if (!layout) return undefined
  const issue = layoutIssue(layout, declaredTotal)
  if (issue) return { timeline: [], reason: `${issue}已保留原始段落提示词，需人工复核。` }
  return { timeline: layout.shots.map(({ row }) => row.replace(/^[ \t]*#*[ \t]*/, '')) }
}

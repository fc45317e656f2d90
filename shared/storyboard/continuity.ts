// What a request is shown of the segments around the ones that it writes.
import { parseStoryboardShotLayout } from './shots'

const CONTINUITY_METADATA_PATTERN = /^(?:场景|人物|道具|总时长|光影与摄像|空间拓扑|俯视站位参考|指代)[：:]/
const DIGEST_LINES = [/^##\s*视频编号/, /^场景[：:]/, /^人物[：:]/]

const linesOf = (block: string) => block.split(/\r\n?|\n/).map((line) => line.trim())
const metadataOf = (block: string) => linesOf(block).filter((line) => CONTINUITY_METADATA_PATTERN.test(line))
const handOverOf = (block: string) => linesOf(block).findLast((line) => line.startsWith('←衔接至'))
const shotRowsOf = (block: string) => parseStoryboardShotLayout(block).shots.map(({ row }) => row)

/** One line per finished segment. */
export function buildCompletedSegmentsDigest(segments: readonly { block: string }[]): string {
  return segments
    .map(({ block }) => {
      const lines = linesOf(block)
      const found = DIGEST_LINES.map((pattern) => lines.find((line) => pattern.test(line)))
      return [...found, handOverOf(block)].filter(Boolean).join(' ｜ ')
    })
    .filter(Boolean)
    .join('\n')
}

export function extractPreviousSegmentContinuityTail(block: string): string {
  return [...metadataOf(block), ...shotRowsOf(block).slice(-2), handOverOf(block)].filter(Boolean).join('\n')
}

export function extractNextSegmentContinuityHead(block: string): string {
  return [...metadataOf(block), ...shotRowsOf(block).slice(0, 2)].join('\n')
}

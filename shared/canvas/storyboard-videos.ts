import { withSegments } from '@shared/storyboard/heading-forms'
import { parseStoryboardSegmentHeading } from '@shared/storyboard/segment-blocks'
import { parseStoryboardPromptHeader } from '@shared/storyboard/segment-header'
import { splitStoryboardVideoBlocks } from '@shared/storyboard/segments'
import { parseStoryboardShotLayout } from '@shared/storyboard/shots'
import { storyboardDuration } from '@shared/storyboard/timeline'
import { readLockSection } from '@shared/storyboard/units/lock-section'
import { asRecord, asText, finiteNumber, uniqueBy } from '@shared/values'

/** One video segment of an automatic storyboard, ready to become a card. */
interface StoryboardVideo {
  video: number
  title: string
  /** The segment without its heading. */
  prompt: string
  /** What the storyboard fixes for all segments, and for those whom this one names. */
  look?: string
  /** In seconds. */
  duration?: number
  /** Such as "9:16", where the segment names it. */
  ratio?: string
}

/** All that a video is ordered with. */
export const wholePromptOf = ({ look, prompt }: Pick<StoryboardVideo, 'look' | 'prompt'>): string =>
  look && prompt ? `${look}\n\n${prompt}` : prompt

export interface ParsedStoryboard {
  videos: StoryboardVideo[]
  warnings: string[]
}

/** 画幅：竖屏 9:16, 画面比例：横屏 or 画幅 9:16, up to the next statement. The story may speak of 手机竖屏直播. */
const FRAMING =
  /(?:画幅(?:比例)?[ \t]*(?:[：:]|(?=\d|[竖横][屏版]))|(?<!\p{Script=Han})(?:画面|视频|宽高|长宽)?比例[ \t]*[：:])([^\n，,。；;|｜]*)/gu
const FIGURES = /(?<![\d.])([1-9]\d?)[ \t]*[:：][ \t]*([1-9]\d?)(?![\d.])/
const SHAPES = [
  [/竖/, '9:16'],
  [/横|宽屏/, '16:9'],
] as const

function ratioIn(told: string): string | undefined {
  const [, width, height] = FIGURES.exec(told) ?? []
  if (width) return `${width}:${height}`
  const [shape, other] = SHAPES.filter(([words]) => words.test(told))
  return other ? undefined : shape?.[1]
}

function ratioOf(text: string): string | undefined {
  for (const [, told = ''] of text.replace(/\*\*|__/g, '').matchAll(FRAMING)) {
    const ratio = ratioIn(told)
    if (ratio) return ratio
  }
  return undefined
}

const LENGTH_IN_HEADING = /[（(]([^（()）]*)[）)][*_ \t]*$/

/** One video for each number. Nothing behind the self-check is one. */
export function parseStoryboardVideos(storyboard: string): ParsedStoryboard {
  const text = withSegments(storyboard)
  const blocks = splitStoryboardVideoBlocks(text)
  const common = ratioOf(text.slice(0, blocks[0]?.offset))
  const { anchors, locksFor } = readLockSection(text)
  // A card has a choice of its own for the ratio.
  const filmLook = anchors.filter((line) => !line.startsWith('画幅'))
  const videos = uniqueBy(blocks, ({ video }) => video).map(({ video, block }): StoryboardVideo => {
    const [heading = '', ...lines] = block.split(/\r\n|\r|\n/)
    const header = parseStoryboardPromptHeader(block)
    const duration = storyboardDuration(header.totalDuration || (LENGTH_IN_HEADING.exec(heading)?.[1] ?? ''))
    const look = [...filmLook, ...locksFor(header).map((lock) => `固定状态：${lock}`)].join('\n')
    const title = parseStoryboardSegmentHeading(heading.replace(/^#+/, ''))?.title ?? ''
    const ratio = ratioOf(block) ?? common
    return {
      ...{ video, title, prompt: lines.join('\n').trim() },
      ...(look && { look }),
      ...(duration && { duration }),
      ...(ratio && { ratio }),
    }
  })
  const isRepeat = ({ video }: { video: number }, at: number) => blocks.findIndex((block) => block.video === video) < at
  const repeated = [...new Set(blocks.filter(isRepeat).map(({ video }) => video))]
  const empty = videos.filter(({ prompt }) => !prompt).map(({ video }) => video)
  // Whoever has joined two segments films the second half by its own times.
  const isJoined = ({ prompt }: StoryboardVideo) =>
    parseStoryboardShotLayout(prompt).shots.filter(({ start }) => start === 0).length > 1
  const joined = videos.filter(isJoined).map(({ video }) => video)
  const flaws = [
    [repeated, '重复出现，只取了第一次出现的内容，请改好编号后再注入'],
    [empty, '没有内容'],
    [joined, '里有两条从 0 秒开始的时间轴，请接成一条，改好总时长后再注入'],
  ] as const
  const warnings = flaws.flatMap(([found, flaw]) => (found.length > 0 ? `视频编号 ${found.join('、')} ${flaw}` : []))
  return { videos, warnings }
}

/** The host hands the videos on without knowing their form. */
export function readStoryboardVideo(value: unknown): StoryboardVideo | undefined {
  const { video, title, prompt, look, duration, ratio } = asRecord(value)
  const number = finiteNumber(video)
  if (!number) return undefined
  const seconds = finiteNumber(duration)
  return {
    ...{ video: number, title: asText(title), prompt: asText(prompt) },
    ...(asText(look) && { look: asText(look) }),
    ...(seconds && { duration: seconds }),
    ...(asText(ratio) && { ratio: asText(ratio) }),
  }
}

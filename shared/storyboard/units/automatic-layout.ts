// A segment of an automatic storyboard is not submitted as written: its prompt is rebuilt in five fixed sections.
import { maskMarkdownFencedCode } from '../../markdown/lines'
import { parseStoryboardPromptHeader, type StoryboardPromptHeader } from '../segment-header'
import { splitStoryboardVideoBlocks, twoDigits } from '../segments'
import { parseStoryboardPlanAShots } from '../shots'
import { parseStoryboardTimeline, storyboardDuration } from '../timeline'
import {
  extractStoryboardTransitionAnchors,
  parseStoryboardShots,
  type StoryboardTableShot,
  type StoryboardTransitionAnchors,
  stripStoryboardSelfCheck,
} from './automatic-readers'
import { readLockSection } from './lock-section'
import { judged, type LayoutCompiler, makeUnit } from './make-unit'

const FIXED_RED_LINE =
  '保持人物外观、服装、空间左右与轴线连续；严禁生成画面字幕、水印、Logo或未声明人物；按镜头时间轴顺序完整演绎。'

const labelled = (label: string, value: string) => value && `${label}：${value}`

function section(title: string, lines: readonly string[], fallback = ''): string {
  return `【${title}】\n${lines.filter(Boolean).join('\n') || fallback}`
}

function assetLines({ scene, characters, props }: StoryboardPromptHeader): string[] {
  return [labelled('场景', scene), labelled('人物', characters), labelled('道具', props)]
}

function storyboardPromptSections(
  header: StoryboardPromptHeader,
  anchors: StoryboardTransitionAnchors,
  globalAnchors: readonly string[],
  locks: readonly string[],
  timeline: readonly string[],
): string {
  const look = [
    ...globalAnchors,
    labelled('光影与摄像', header.lighting || anchors.lighting),
    labelled('承上衔接', anchors.leadIn),
    labelled('下段衔接', anchors.leadOut),
  ]
  const space = [
    ...assetLines(header),
    labelled('总时长', header.totalDuration),
    labelled('空间拓扑', header.topology),
    labelled('俯视站位参考', header.overhead),
    labelled('指代', header.references),
    ...(header.locks ? [header.locks] : locks).map((lock) => labelled('固定状态', lock)),
  ]
  const acting = [header.core && `人物内核：\n${header.core}`, labelled('人物表演', anchors.performance)]
  return [
    section('01 全局画幅与光影', look, '遵循分镜内容与已声明的资产连续性。'),
    section('02 空间拓扑与资产映射', space, '按分镜镜头内已声明的场景与资产执行。'),
    section('03 人物表演内核', acting, '按逐镜时间轴呈现人物表演。'),
    section('04 逐镜时间轴', [timeline.join('\n\n')], '镜头表待补齐。'),
    section('05 表演与声音红线', [labelled('表演与声音红线', header.redLines), FIXED_RED_LINE]),
  ].join('\n\n')
}

function tableShotLine({ number, duration, camera, action, audio }: StoryboardTableShot): string {
  return [`镜头${number}（${duration}｜${camera}）：${action}`, labelled('对白 / 音效', audio)]
    .filter(Boolean)
    .join('｜')
}

function readTimeline(block: string, declaredTotal: string): { timeline: string[]; count: number; issues: string[] } {
  const layout = parseStoryboardPlanAShots(block)
  if (layout) {
    const { timeline = [], reason } = parseStoryboardTimeline(block, declaredTotal, layout) ?? {}
    // Shots that cannot be trusted go along as they were written.
    const count = layout.shots.length
    return reason
      ? { timeline: [block.slice(layout.offset)], count, issues: [reason] }
      : { timeline, count, issues: [] }
  }
  const { shots, malformedRows } = parseStoryboardShots(block)
  const issues = malformedRows.map(
    ({ rowNumber, cellCount }) => `镜头表第 ${rowNumber} 行无效（${cellCount} 列），需人工复核。`,
  )
  if (!shots.length && !issues.length) issues.push('没有识别到镜头，需人工复核。')
  return { timeline: shots.map(tableShotLine), count: shots.length, issues }
}

export const compileAutomaticStoryboardSegments: LayoutCompiler = (document, profile) => {
  const content = document.contentText
  const start = maskMarkdownFencedCode(content).search(/^##[ \t]+视频编号[ \t]*\d/m)
  const segments = start < 0 ? [] : splitStoryboardVideoBlocks(stripStoryboardSelfCheck(content, start).slice(start))
  const { anchors: globalAnchors, locksFor } = readLockSection(content)

  const warnings = segments.length ? [] : ['自动分镜正文没有识别到“视频编号”段落。']
  const units = segments.map(({ video, block: text }, index) => {
    const externalUnitId = `V${twoDigits(video)}`
    const header = parseStoryboardPromptHeader(text)
    const { timeline, count, issues } = readTimeline(text, header.totalDuration)
    warnings.push(...issues.map((issue) => `${externalUnitId}：${issue}`))
    const locks = locksFor(header)
    const anchors = extractStoryboardTransitionAnchors(text)
    const prompt = storyboardPromptSections(header, anchors, globalAnchors, locks, timeline)
    const title = /^##\s+(.*)/.exec(text)?.[1] ?? ''
    return makeUnit(document, profile, { externalUnitId, title, number: index + 1, text }, prompt, {
      durationHintSec: storyboardDuration(header.totalDuration),
      internalShotCount: count,
      // Header fields may be bold or list items, which the reader of mentions passes over.
      assetSource: [...assetLines(header), maskMarkdownFencedCode(text)].join('\n'),
    })
  })
  return judged(units, warnings)
}

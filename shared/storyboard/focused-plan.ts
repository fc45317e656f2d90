// The first stage of the focused route. The errors thrown here go back to the planning model as feedback.
import { findWholeRecord } from '@shared/ai/extract-json'
import { listed } from '@shared/text/listed'
import { asList, asRecord, cutText, isRecord, scalarText, uniqueBy } from '@shared/values'
import { STORYBOARD_MODULES } from './catalog'
import { validateDialogueAllocation } from './dialogue-ledger'
import {
  groupStoryboardFocusedBatches,
  MAX_FOCUSED_BATCHES,
  readFocusedLedger,
  readFocusedSegment,
  type StoryboardFocusedBatch,
  withLedgerCounts,
} from './focused-batches'
import { PLAN_COMMENT_PATTERN, stripFocusedCheckpointNotices } from './focused-documents'
import { authorizedStoryboardRoutes, sanitizePlanSegmentModules } from './segment-plans'
import { parseVideoNumber } from './segments'
import type { StoryboardDialogueLedgerEntry, StoryboardFocusedSegment, StoryboardOptions } from './types'

type StoryboardRoutingDecision =
  | { useFocused: true; reason: 'acting-long-take' | 'unlimited-beat-dialogue-planning' | 'multi-module-or-wuxi' }
  | { useFocused: false; reason: 'disabled' | 'simple-single-shot-fast-path' }

export interface StoryboardFocusedPlan {
  /** The document so far, without the plan's JSON. */
  planMarkdown: string
  segments: StoryboardFocusedSegment[]
  batches: StoryboardFocusedBatch[]
  bucketingWarnings?: string[]
}

type Dialogue = readonly StoryboardDialogueLedgerEntry[]

const QUOTED_LENGTH = 15

export function shouldUseFocusedTwoStageRouting(options: StoryboardOptions): StoryboardRoutingDecision {
  if (options.shotPacing === 'acting-long-take') return { useFocused: true, reason: 'acting-long-take' }
  if (!options.focusedRoutingEnabled) return { useFocused: false, reason: 'disabled' }
  if (options.segmentCount === 'unlimited') return { useFocused: true, reason: 'unlimited-beat-dialogue-planning' }
  return options.wuxiEnabled || (options.creative?.modules.length ?? 0) > 1
    ? { useFocused: true, reason: 'multi-module-or-wuxi' }
    : { useFocused: false, reason: 'simple-single-shot-fast-path' }
}

/** The plan comment, else the last fence, else the record itself that lists segments. */
export function extractPlanJsonCandidate(output: string): { jsonText: string; strippedMarkdown: string } {
  const found =
    PLAN_COMMENT_PATTERN.exec(output) ??
    [...output.matchAll(/```[\w-]*([\s\S]*?)```/g)].findLast(([fence]) => /"segments"\s*:/.test(fence)) ??
    /(?:VQ_STORYBOARD_PLAN_JSON\s*)?(\{\s*"segments"\s*:[\s\S]*\})/.exec(output)
  if (!found) throw new Error('阶段1规划缺少逐段模块路由清单（VQ_STORYBOARD_PLAN_JSON），无法进入分段聚焦出镜。')
  const [whole, inner = ''] = found
  const unfenced = inner.trim().replace(/^```(?:json)?|```$/gi, '')
  return {
    jsonText: unfenced.trim(),
    strippedMarkdown: `${output.slice(0, found.index)}\n${output.slice(found.index + whole.length)}`.trim(),
  }
}

/** Some models name a module as the author sees it, or lay its id into a record. */
function namedModules(value: unknown): string[] {
  const entries = isRecord(value) || typeof value === 'string' ? [value] : asList(value)
  return entries.map((entry) => {
    const name = scalarText(isRecord(entry) ? (entry.id ?? entry.name) : entry)
    return (
      STORYBOARD_MODULES.find(({ label }) => label === name)?.id ??
      (/[\w-]+/.exec(name)?.[0] ?? '').replaceAll('_', '-')
    )
  })
}

const numberIn = (value: unknown) => parseVideoNumber(/\d+/.exec(scalarText(value))?.[0])

function readSegments(value: unknown, options: StoryboardOptions): StoryboardFocusedSegment[] {
  const entries = asList(value).map(asRecord)
  if (!entries.length) throw new Error('阶段1规划的 segments 必须是至少包含一个视频段的数组。')
  const { duration, segmentCount } = options
  if (duration === '45' && segmentCount !== 'unlimited' && entries.length !== segmentCount) {
    throw new Error(`阶段1规划须恰好包含 ${segmentCount} 个视频段，实际为 ${entries.length} 个。`)
  }
  const authorized = authorizedStoryboardRoutes(options)
  return entries.map((entry, index) => {
    const video = index + 1
    if (numberIn(entry.video) !== video) {
      throw new Error(`阶段1规划的视频编号须从 1 连续递增，第 ${video} 项的 video 应为 ${video}。`)
    }
    const modules = sanitizePlanSegmentModules(namedModules(entry.modules), authorized)
    return readFocusedSegment(entry, { video, modules, useWuxi: options.wuxiEnabled && entry.useWuxi === true })
  })
}

/** In verbatim mode the screenplay's own words hold over the model's copy of them. */
function readLedger(value: unknown, options: StoryboardOptions, expected?: Dialogue) {
  const planned = readFocusedLedger(value, options)
  if (!expected || (planned?.length && options.dialogueMode !== 'verbatim')) return planned
  const lines = uniqueBy([...expected, ...(planned ?? [])], ({ id }) => id)
  return readFocusedLedger(lines, options)
}

const lineNumber = (id = '') => Number(id.slice(1))

/** Segments speak in rising order, so a line between two of a segment's own can only be that segment's. */
function withLinesBetween(segments: readonly StoryboardFocusedSegment[], ledger: Dialogue = []) {
  return segments.map((segment): StoryboardFocusedSegment => {
    const { dialogueIds = [] } = segment
    const [first, last] = [lineNumber(dialogueIds[0]), lineNumber(dialogueIds.at(-1))]
    const between = ledger.map(({ id }) => id).filter((id) => lineNumber(id) > first && lineNumber(id) < last)
    if (between.every((id) => dialogueIds.includes(id))) return segment
    const ids = new Set([...dialogueIds, ...between])
    return { ...segment, dialogueIds: [...ids].sort((a, b) => lineNumber(a) - lineNumber(b)) }
  })
}

const quoted = ({ speaker, text }: StoryboardDialogueLedgerEntry) => `${speaker}“${cutText(text, QUOTED_LENGTH, '…')}”`

/** Every batch of the result passes the host's check. `expectedDialogues` are those of a screenplay source. */
export function parseStoryboardFocusedPlan(
  output: string,
  options: StoryboardOptions,
  { expectedDialogues }: { expectedDialogues?: Dialogue } = {},
): StoryboardFocusedPlan {
  const { jsonText, strippedMarkdown } = extractPlanJsonCandidate(output)
  const plan = findWholeRecord(jsonText)?.data
  if (!plan) throw new Error('阶段1规划的 VQ_STORYBOARD_PLAN_JSON 不是合法的 JSON 对象。')

  const planned = readSegments(plan.segments, options)
  const ledger = readLedger(plan.dialogueLedger, options, expectedDialogues)
  const allocated = validateDialogueAllocation(planned)
  const ledgerIds = new Set(ledger?.map(({ id }) => id))
  const unknown = ledger ? [...allocated].filter((id) => !ledgerIds.has(id)) : []
  if (unknown.length) throw new Error(`阶段1台词分桶引用了台词账本中没有的编号：${listed(unknown, '条', 10)}。`)

  const segments = withLedgerCounts(withLinesBetween(planned, ledger), ledger)
  // Where no line has its segment, an empty ledger would tell every batch that nobody speaks.
  const batches = groupStoryboardFocusedBatches(segments, allocated.size ? ledger : undefined, options.shotPacing)
  if (batches.length > MAX_FOCUSED_BATCHES) {
    throw new Error(`阶段1规划需要 ${batches.length} 批生成，超过单集上限（${MAX_FOCUSED_BATCHES}批），请合并视频段。`)
  }
  const spoken = new Set(segments.flatMap(({ dialogueIds = [] }) => dialogueIds))
  const unspoken = ledger?.filter(({ id }) => !spoken.has(id)) ?? []
  return {
    planMarkdown: stripFocusedCheckpointNotices(strippedMarkdown),
    segments,
    batches,
    ...(unspoken.length > 0 && {
      bucketingWarnings: [
        `台词 ${listed(unspoken.map(quoted), '条', 10)} 未分配到任何视频段，请在成稿后核对是否遗漏。`,
      ],
    }),
  }
}

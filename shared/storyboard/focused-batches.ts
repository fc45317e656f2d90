// The page groups planned segments into batches, and the host checks each batch against the same limits.
import { asList, asRecord, isOneOf, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { orderStoryboardRoutes, STORYBOARD_ROUTE_IDS } from './catalog'
import { normalizeDialogueIds, normalizeDialogueLedger, validateDialogueAllocation } from './dialogue-ledger'
import { HEAVY_FOCUSED_MODULE_IDS, SOLO_FOCUSED_MODULE_IDS } from './module-classes'
import { cleanPlanText } from './plan-text'
import { authorizedStoryboardRoutes, sanitizePlanSegmentModules } from './segment-plans'
import { parseVideoNumber, twoDigits } from './segments'
import type {
  StoryboardDialogueLedgerEntry,
  StoryboardFocusedBatchScope,
  StoryboardFocusedSegment,
  StoryboardOptions,
  StoryboardSegmentPlan,
  StoryboardShotPacing,
} from './types'

export interface StoryboardFocusedBatch extends StoryboardFocusedBatchScope {
  /** Opened for a segment that is made alone. */
  isHeavySolo: boolean
}

export const MAX_FOCUSED_BATCH_SEGMENTS = 2
export const MAX_FOCUSED_BATCHES = 64
const MAX_SHARED_MODULES = 3
const MAX_SHARED_HEAVY_MODULES = 2

type Segments = readonly StoryboardFocusedSegment[]

const modulesOf = (segments: Segments) => orderStoryboardRoutes(segments.flatMap(({ modules }) => modules))

function needsOwnBatch({ useWuxi, modules }: StoryboardFocusedSegment): boolean {
  return useWuxi || modules.some((id) => SOLO_FOCUSED_MODULE_IDS.has(id))
}

/** Why these segments cannot be written in one request; nothing when they can. */
function sharingObstacle(segments: Segments, shotPacing?: StoryboardShotPacing): string | undefined {
  if (segments.length < 2) return undefined
  if (shotPacing === 'acting-long-take') return '演技长镜必须单段聚焦生成。'
  if (segments.some(needsOwnBatch)) return '武戏或独占专项必须单段聚焦生成。'
  const modules = modulesOf(segments)
  const heavy = modules.filter((id) => HEAVY_FOCUSED_MODULE_IDS.has(id))
  const fits = modules.length <= MAX_SHARED_MODULES && heavy.length <= MAX_SHARED_HEAVY_MODULES
  return fits ? undefined : '自动分镜聚焦批次超过模块合批上限。'
}

export function groupStoryboardFocusedBatches(
  segments: Segments,
  ledger?: readonly StoryboardDialogueLedgerEntry[],
  shotPacing?: StoryboardShotPacing,
): StoryboardFocusedBatch[] {
  const groups: StoryboardFocusedSegment[][] = []
  for (const segment of segments) {
    const last = groups.at(-1) ?? []
    const follows = last.at(-1)?.video === segment.video - 1 && last.length < MAX_FOCUSED_BATCH_SEGMENTS
    if (follows && !sharingObstacle([...last, segment], shotPacing)) last.push(segment)
    else groups.push([segment])
  }
  return groups.map((group, index) => {
    const spoken = new Set(group.flatMap(({ dialogueIds = [] }) => dialogueIds))
    return {
      batchIndex: index + 1,
      totalBatches: groups.length,
      videoNumbers: group.map(({ video }) => video),
      segments: group,
      ...(ledger && { dialogueLedger: ledger.filter(({ id }) => spoken.has(id)) }),
      modules: modulesOf(group),
      useWuxi: group.some(({ useWuxi }) => useWuxi),
      isHeavySolo: shotPacing === 'acting-long-take' || group.some(needsOwnBatch),
      isFinalBatch: index === groups.length - 1,
    }
  })
}

/** The notes and dialogue ids of `entry`, beside a route that the caller has checked. */
export function readFocusedSegment(entry: UnknownRecord, route: StoryboardSegmentPlan): StoryboardFocusedSegment {
  const dialogueIds = normalizeDialogueIds(entry.dialogueIds)
  const beatBoundary = cleanPlanText(entry.beatBoundary, 400)
  const dialogueSpan = cleanPlanText(entry.dialogueSpan, 400)
  const estimate = entry.estimatedDialogueChars
  return {
    ...route,
    title: cleanPlanText(entry.title, 160) || `段落${twoDigits(route.video)}`,
    focus: cleanPlanText(entry.focus, 500),
    sourceCue: cleanPlanText(entry.sourceCue, 500),
    ...(beatBoundary && { beatBoundary }),
    ...(entry.dialogueIds !== undefined && entry.dialogueIds !== null && { dialogueIds }),
    ...(dialogueSpan && { dialogueSpan }),
    ...(typeof estimate === 'number' &&
      Number.isFinite(estimate) &&
      estimate >= 0 && { estimatedDialogueChars: estimate }),
  }
}

/** Slices of a 45-second screenplay must still add up to their turn, so their texts are not cleaned. */
export function readFocusedLedger(value: unknown, { duration, sourceMode }: StoryboardOptions) {
  return normalizeDialogueLedger(value, duration === '45' && sourceMode === 'screenplay')
}

/** A model's own count of a segment's dialogue gives way to the ledger's. */
export function withLedgerCounts(segments: Segments, ledger?: readonly StoryboardDialogueLedgerEntry[]) {
  const counts = new Map(ledger?.map(({ id, charCount }) => [id, charCount]))
  return segments.map((segment): StoryboardFocusedSegment => {
    if (!ledger || !segment.dialogueIds?.length) return segment
    const estimatedDialogueChars = segment.dialogueIds.reduce((sum, id) => sum + (counts.get(id) ?? 0), 0)
    return { ...segment, estimatedDialogueChars }
  })
}

const scopeError = (fault: string) => new Error(`自动分镜聚焦批次${fault}。`)

function readPosition(scope: UnknownRecord) {
  const [batchIndex, totalBatches] = [Number(scope.batchIndex), Number(scope.totalBatches)]
  const areWhole = Number.isInteger(batchIndex) && Number.isInteger(totalBatches)
  if (!areWhole || batchIndex < 1 || batchIndex > totalBatches || totalBatches > MAX_FOCUSED_BATCHES) {
    throw scopeError('序号无效')
  }
  const isFinalBatch = scope.isFinalBatch === true
  if (isFinalBatch !== (batchIndex === totalBatches)) throw scopeError('最终批次标记与序号不一致')
  return { batchIndex, totalBatches, isFinalBatch }
}

function readVideoNumbers(value: unknown): number[] {
  const entries = asList(value)
  if (!entries.length || entries.length > MAX_FOCUSED_BATCH_SEGMENTS) throw scopeError('视频编号范围无效')
  const first = parseVideoNumber(entries[0]) ?? Number.NaN
  if (entries.some((entry, index) => parseVideoNumber(entry) !== first + index))
    throw scopeError('视频编号必须连续递增')
  return entries.map((_, index) => first + index)
}

/** Checks a batch that a page sent against the run's options; throws at the first rule broken. */
export function normalizeStoryboardFocusedBatchScope(
  value: unknown,
  options: StoryboardOptions,
): StoryboardFocusedBatchScope {
  if (!isRecord(value)) throw scopeError('参数缺失或无效')
  const position = readPosition(value)
  const videoNumbers = readVideoNumbers(value.videoNumbers)
  const entries = asList(value.segments)
  if (!Array.isArray(value.modules) || entries.length !== videoNumbers.length) {
    throw scopeError('缺少与视频编号对应的模块范围')
  }
  const ids = value.modules.map((id) => trimmedText(id))
  const refused = ids.find((id) => !isOneOf(id, authorizedStoryboardRoutes(options)))
  if (refused !== undefined) throw scopeError(`包含未授权模块：${refused || 'unknown'}`)
  const modules = orderStoryboardRoutes(ids)
  const useWuxi = value.useWuxi === true
  if (useWuxi && !options.wuxiEnabled) throw scopeError('未获得武戏增强授权')

  const segments = videoNumbers.map((video, index) => {
    const entry = asRecord(entries[index])
    if (parseVideoNumber(entry.video) !== video) throw scopeError('片段顺序与视频编号范围不一致')
    const named = sanitizePlanSegmentModules(asList(entry.modules), STORYBOARD_ROUTE_IDS)
    if (named.some((id) => !modules.includes(id))) throw scopeError('片段请求了批次未加载的模块')
    if ((entry.useWuxi === true) !== useWuxi) throw scopeError('的武戏范围与片段标记不一致')
    return readFocusedSegment(entry, { video, modules: named, useWuxi })
  })
  if (modulesOf(segments).length !== modules.length) throw scopeError('模块范围与逐段规划不一致')
  const obstacle = sharingObstacle(segments, options.shotPacing)
  if (obstacle) throw new Error(obstacle)

  const ledger = readFocusedLedger(value.dialogueLedger, options)
  const allocated = validateDialogueAllocation(segments)
  if (ledger && (ledger.length !== allocated.size || ledger.some(({ id }) => !allocated.has(id)))) {
    throw scopeError('台词账本与片段编号不一致')
  }
  return {
    ...position,
    videoNumbers,
    modules,
    useWuxi,
    segments: withLedgerCounts(segments, ledger),
    ...(ledger && { dialogueLedger: ledger }),
  }
}

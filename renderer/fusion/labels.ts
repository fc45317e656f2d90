import { ANSWER_CUT } from '@renderer/ai/client'
import { LABELLED_LINE } from '@shared/fusion/allocation'
import { wantsOutline } from '@shared/fusion/board'
import type {
  FusionEpisodeGroup,
  FusionEpisodeSlot,
  FusionReverseStage,
  FusionScriptDraft,
  FusionSourceSnapshot,
  FusionWorkspaceState,
} from '@shared/fusion/types'
import type { FusionWords } from '@shared/fusion/words'
import { nameRanges } from '@shared/story-state/prompt-text'

const REVIEW_STATUS_LABELS: Record<FusionEpisodeGroup['reviewStatus'], string> = {
  idle: '未生成',
  running: '正在生成',
  ready: '待确认',
  approved: '已确认',
  stale: '待更新',
}

export const REVERSE_STATUS_LABELS: Record<FusionReverseStage['status'], string> = {
  idle: '可以开始',
  locked: '先确认上一步',
  draft: '待确认',
  confirmed: '已确认',
  stale: '待更新',
}

const countOf = (episodes: readonly FusionEpisodeSlot[], part: 'draft' | 'scriptDraft') =>
  `${episodes.filter((episode) => episode[part]).length}/${episodes.length}`

/** How much of an adapted group is written. What of it is confirmed stands with each episode. */
export const groupProgress = (episodes: readonly FusionEpisodeSlot[]): string =>
  `集纲 ${countOf(episodes, 'draft')} · 正文 ${countOf(episodes, 'scriptDraft')}`

/** `progress` is that of an adapted group. */
export function groupOutlineAction(
  reviewStatus: FusionEpisodeGroup['reviewStatus'],
  { outlineShort }: FusionWords,
  progress?: string,
): string {
  if (progress !== undefined) return progress.startsWith('集纲 0/') ? '生成本组集纲' : '重新生成本组集纲'
  return reviewStatus === 'ready' || reviewStatus === 'approved' ? `重新生成${outlineShort}` : `生成本组${outlineShort}`
}

/** One that holds only some of its outlines is not ready to be confirmed. Whoever has written all of them himself need not. */
export function reviewStatusOf(
  group: FusionEpisodeGroup,
  episodes: readonly FusionEpisodeSlot[],
): FusionEpisodeGroup['reviewStatus'] {
  const isWhole = !episodes.some(wantsOutline)
  if (group.reviewStatus === 'ready' && !isWhole) return 'stale'
  return group.reviewStatus === 'idle' && isWhole ? 'approved' : group.reviewStatus
}

/** Of one that has only some of its outlines, all of them good, it says how many: neither 未生成 nor 待更新 is true. */
export function reviewStatusLabel(
  group: FusionEpisodeGroup,
  episodes: readonly FusionEpisodeSlot[],
  { outlineShort }: FusionWords,
): string {
  const written = episodes.filter(({ draft }) => draft)
  const isPart = written.length > 0 && written.length < episodes.length && !written.some(({ dirty }) => dirty)
  return isPart && group.reviewStatus !== 'running'
    ? `${outlineShort} ${countOf(episodes, 'draft')}`
    : REVIEW_STATUS_LABELS[reviewStatusOf(group, episodes)]
}

type Progress = { fill: 'open' | 'half' | 'most' | 'full'; tone?: 'warning'; label: string }

/** The model's answer has ended in the middle of it. */
export const isCutOff = (script: FusionScriptDraft | null): boolean =>
  script?.status === 'candidate' && script.validationWarnings.includes(ANSWER_CUT)

/** Of scripts that are not in the project yet, those that no longer fit once the board is changed so. */
export function outdatedNote({ episodes }: FusionWorkspaceState, changed: FusionWorkspaceState): string {
  const isLost = ({ scriptDraft }: FusionEpisodeSlot, at: number) =>
    scriptDraft?.status === 'candidate' && changed.episodes[at]?.scriptDraft?.status === 'stale'
  const numbers = episodes.filter(isLost).map(({ episodeNumber }) => episodeNumber)
  return numbers.length > 0 ? `保存后，${nameRanges(numbers, (number) => `第${number}集`)}还没写入的正文要重写` : ''
}

export function outlineProgress({ draft, dirty }: FusionEpisodeSlot): Progress {
  if (!draft) return { fill: 'open', label: '未生成' }
  if (dirty) return { fill: 'half', label: '待更新' }
  return draft.status === 'confirmed' ? { fill: 'full', label: '已确认' } : { fill: 'most', label: '候选' }
}

export function scriptProgress({ scriptDraft }: FusionEpisodeSlot): Progress {
  if (!scriptDraft) return { fill: 'open', label: '未生成' }
  if (scriptDraft.status === 'stale') return { fill: 'half', label: '待更新' }
  if (isCutOff(scriptDraft)) return { fill: 'half', tone: 'warning', label: '没有写完' }
  return scriptDraft.status === 'confirmed' ? { fill: 'full', label: '已确认' } : { fill: 'most', label: '候选' }
}

/** Which episodes of the group a block reaches. Only a card counts in episodes of this project. */
export function coverageLabel(
  { startEpisode, endEpisode }: FusionEpisodeGroup,
  { cardId, startUnit, endUnit }: FusionSourceSnapshot,
  unit: string,
): string {
  if (!cardId) return '全组参考'
  const first = Math.max(startEpisode, startUnit || startEpisode)
  const last = Math.min(endEpisode, endUnit || endEpisode)
  if (first > last) return '范围不在本组'
  return first === last ? `第${first}${unit}` : `第${first}-${last}${unit}`
}

const MAX_NAMED_SOURCES = 6

/** What a generation is about to be paid for. `bareCount` episodes have no plot to go by. */
export function materialNote(
  sources: readonly FusionSourceSnapshot[],
  { unplacedCount, bareCount }: { unplacedCount: number; bareCount: number },
  unit: string,
): string {
  const unplaced = unplacedCount > 0 ? `待选区里有 ${unplacedCount} 个，拖到分组或单${unit}上才会用到。` : ''
  if (sources.length === 0) return `这里还没有放上剧情块，会按创作要求和作品里已有的资料来写。${unplaced}`
  // Every book has a first chapter.
  const isMixed = sources.some(({ sourceTitle }) => sourceTitle !== sources[0]?.sourceTitle)
  const names = sources
    .slice(0, MAX_NAMED_SOURCES)
    .map(({ label, sourceTitle }) => (isMixed ? `《${sourceTitle}》“${label}”` : `“${label}”`))
  const used = `会用到 ${sources.length} 个剧情块：${names.join('、')}${sources.length > MAX_NAMED_SOURCES ? '等' : ''}`
  return bareCount > 0
    ? `${used}。其中 ${bareCount} ${unit}没有剧情块，会按创作要求和作品里已有的资料来写。${unplaced}`
    : used
}

/** The plot first: a card begins with what it is for. */
export function sourcePreview({ cardId, content }: FusionSourceSnapshot): string {
  if (!cardId) return blockPreview(content)
  const lines = content.split('\n')
  const plot = lines.filter((line) => !LABELLED_LINE.test(line))
  return [...plot, ...lines.filter((line) => LABELLED_LINE.test(line))].join('\n')
}

/** A block as it reads in a list: the documents of reference works are Markdown. */
export const blockPreview = (content: string): string =>
  content.replace(/^#{1,6}\s+/gm, '').replace(/\*\*(.+?)\*\*/g, '$1')

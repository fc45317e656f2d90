import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { type BookExportChapter, hasHumanizedContent } from '@shared/transfer/book-text'
import { clamp } from '@shared/values'

export const HUMANIZE_BATCH_MAX_CONCURRENCY = 5

export interface HumanizeBatchConfig {
  targetMode: 'current' | 'all' | 'range'
  /** Positions in the list, from 1. */
  rangeStart: number | null
  rangeEnd: number | null
  concurrency: number
  /** Of several chapters, leaves out those that have a de-AI version of their present text. */
  skipsMade?: boolean
  /** The ids of those whose text was changed since. */
  outdated?: readonly string[]
}

type Candidate = Pick<BookExportChapter, 'title' | 'humanizedContent'> & { id: string }

interface Targets<Chapter> {
  targets: readonly Chapter[]
  error?: string
}

const none = (error: string) => ({ targets: [], error })

function chaptersInRange<Chapter extends Candidate>(
  chapters: readonly Chapter[],
  currentChapterId: string,
  { targetMode, rangeStart: start, rangeEnd: end }: HumanizeBatchConfig,
): Targets<Chapter> {
  if (chapters.length === 0) return none('当前项目还没有可处理的章节')
  if (targetMode === 'all') return { targets: chaptersOfBook(chapters) }
  if (targetMode === 'current') {
    const current = chapters.find(({ id }) => id === currentChapterId)
    return current ? { targets: [current] } : none('请先选择一个章节')
  }
  if (start === null || end === null || ![start, end].every(Number.isInteger)) return none('起止集数必须是整数')
  if (start < 1 || end > chapters.length) return none(`集数范围应在 1 到 ${chapters.length} 之间`)
  if (start > end) return none('起始集数不能大于结束集数')
  const targets = chaptersOfBook(chapters.slice(start - 1, end), currentChapterId)
  return targets.length > 0 ? { targets } : none('所选范围里只有冲突副本')
}

export const hasCurrentVersion = (chapter: Candidate, { outdated }: HumanizeBatchConfig) =>
  hasHumanizedContent(chapter) && !outdated?.includes(chapter.id)

export function resolveHumanizeBatchTargets<Chapter extends Candidate>(
  chapters: readonly Chapter[],
  currentChapterId: string,
  config: HumanizeBatchConfig,
): Targets<Chapter> {
  const found = chaptersInRange(chapters, currentChapterId, config)
  if (found.error || !config.skipsMade || config.targetMode === 'current') return found
  const targets = found.targets.filter((chapter) => !hasCurrentVersion(chapter, config))
  return targets.length > 0 ? { targets } : none('所选范围都已有去 AI 版本')
}

export function laneCountOf({ targetMode, concurrency }: HumanizeBatchConfig): number {
  return targetMode === 'current' ? 1 : clamp(Math.trunc(concurrency) || 1, 1, HUMANIZE_BATCH_MAX_CONCURRENCY)
}

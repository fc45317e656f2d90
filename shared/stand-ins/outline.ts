// The titles and summaries that stand in until the author writes their own, and their short-drama wording.
import type { ProjectKind } from '@shared/projects/types'
import { trimmedText } from '@shared/values'

export const DEFAULT_VOLUME_TITLE = '故事开端'
export const DEFAULT_VOLUME_SUMMARY = '用于承载这一卷的主线目标、阶段冲突和情绪走势。'
/** Of the volume with which a novel begins, by its length. */
export const FIRST_VOLUME_SUMMARIES = {
  short: '用于集中推进故事主冲突，并在较短篇幅内完成完整闭环。',
  long: '用于承接作品最初的主线冲突、角色出场和后续长线铺垫。',
}
export const SHORT_DRAMA_DEFAULT_VOLUME_TITLE = '微短剧分集'
export const SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY = '用于承接微短剧分集结构、付费卡点和连续钩子。'
/** Of the volume that is put together from the stages of an opening. */
export const OPENED_DRAMA_VOLUME_SUMMARY = '承接微短剧分集结构、付费卡点和连续钩子。'
const DEFAULT_CHAPTER_SUMMARY = '待补充章节摘要'
export const DEFAULT_PLOT_SUMMARY = '待补充剧情摘要。'
export const SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY = '待补充分集集纲'

const PLACEHOLDER_SUMMARIES = new Set([
  '',
  DEFAULT_CHAPTER_SUMMARY,
  '待补充章节摘要。',
  '待补充剧情摘要',
  DEFAULT_PLOT_SUMMARY,
  SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY,
  'Episode outline pending.',
])
const PLACEHOLDER_VOLUME_SUMMARIES = new Set([
  '',
  '待补充分卷摘要。',
  '待补充分卷摘要',
  DEFAULT_VOLUME_SUMMARY,
  ...Object.values(FIRST_VOLUME_SUMMARIES),
  SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY,
  OPENED_DRAMA_VOLUME_SUMMARY,
  'Used to carry episode structure, hook pressure, and paywall pacing.',
])
const NOVEL_VOLUME_TITLE = /^(?:|故事开端|短篇小节|第[一二三四五六七八九十\d]+卷)$/
const NUMBERED_VOLUME_TITLE = /^(未命名)?分卷(?= \d+$)/

/** What a project begins with. Its title gives way to a better one. */
export const isStarterVolume = ({ title }: { title: string }): boolean =>
  [DEFAULT_VOLUME_TITLE, SHORT_DRAMA_DEFAULT_VOLUME_TITLE].includes(title)

const GIVEN_VOLUME_TITLE = /^(?:|故事开端|短篇小节|微短剧分集|(?:未命名)?分[卷组] ?\d+|分集组 ?\d+)$/
/** Whether the studio has named the volume. Two of one name are then no sign that they are one. */
export const isGivenVolumeTitle = (title: string): boolean => GIVEN_VOLUME_TITLE.test(title.trim())

/** Whether the summary of a chapter or outline item is one of the studio's own stand-ins, which may be overwritten. */
export function isDefaultSummary(summary: unknown): boolean {
  const text = trimmedText(summary)
  // The length test spares hashing every real summary of a workspace.
  return text.length < 30 && PLACEHOLDER_SUMMARIES.has(text)
}

export function isPlaceholderVolumeSummary(summary: unknown): boolean {
  return PLACEHOLDER_VOLUME_SUMMARIES.has(trimmedText(summary))
}

export function resolveFallbackChapterSummary(kind: ProjectKind): string {
  return kind === 'short-drama' ? SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY : DEFAULT_CHAPTER_SUMMARY
}

/** For chapters, their versions and outline items. */
export function normalizeSummaryForProject(summary: unknown, kind: ProjectKind): string {
  const text = trimmedText(summary)
  if (kind !== 'short-drama') return text || DEFAULT_PLOT_SUMMARY
  return isDefaultSummary(text) ? SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY : text
}

export function normalizeVolumeSummaryForProject(summary: unknown, kind: ProjectKind): string {
  const text = trimmedText(summary)
  if (kind !== 'short-drama') return text || DEFAULT_VOLUME_SUMMARY
  return isPlaceholderVolumeSummary(text) ? SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY : text
}

/** The title of the episode group at `position`, counted from 0. Whatever the author has named it stays. */
export function normalizeShortDramaVolumeTitle(title: unknown, position: number): string {
  const text = trimmedText(title)
  if (!NOVEL_VOLUME_TITLE.test(text)) return text.replace(NUMBERED_VOLUME_TITLE, '$1分组')
  return position === 0 ? SHORT_DRAMA_DEFAULT_VOLUME_TITLE : `分集组 ${position + 1}`
}

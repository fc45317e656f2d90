import type { MarketNovelRecord } from '@shared/market/types'

/** Characters of a site's own font that nobody could translate. */
export const hasUnknownGlyphs = (text: string) => /[\uE000-\uF8FF]/.test(text)

/** A studio that was killed while the AI read has left the texts, and no word of it in the book's status. */
const hasAnalysisFailed = ({ status, latestAnalysisStatus }: MarketNovelRecord) =>
  status === 'ai_error' || (status === 'downloaded' && latestAnalysisStatus === 'error')

export const hasFailed = (book: MarketNovelRecord) => book.status === 'download_error' || hasAnalysisFailed(book)

export function bookState(book: MarketNovelRecord) {
  const { status, latestAnalysisStatus } = book
  if (status === 'fetching') return { fill: 'busy', tone: 'primary', label: '正在下载' } as const
  if (latestAnalysisStatus === 'running') return { fill: 'busy', tone: 'primary', label: 'AI 拆解中' } as const
  // The record doesn't tell a failure from a stop, of which the book's page has the reason.
  if (status === 'download_error') return { fill: 'half', tone: 'warning', label: '未下载完' } as const
  if (hasAnalysisFailed(book)) return { fill: 'half', tone: 'warning', label: '未拆完' } as const
  if (status === 'analyzed') return { fill: 'full', tone: 'neutral', label: '已拆解' } as const
  return { fill: 'open', tone: 'neutral', label: '未拆解' } as const
}

export function wordCountText(words: number): string {
  if (words <= 0) return '—'
  return words < 10_000 ? `${words}字` : `${Math.round(words / 1000) / 10}万字`
}

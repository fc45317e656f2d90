// What the market scan finds on the two novel sites, and what it keeps of it.
import type { MarketChapterDeconstruction, MarketNovelDeconstruction } from '@shared/ai/tasks/market'
import type { CutMark } from '@shared/ai/types'

export const MARKET_PLATFORMS = ['qidian', 'fanqie'] as const

export type MarketPlatform = (typeof MARKET_PLATFORMS)[number]

export const MARKET_PLATFORM_NAMES: Record<MarketPlatform, string> = { qidian: '起点', fanqie: '番茄' }

/** One book as its site shows it. */
export interface MarketNovelCandidate {
  platform: MarketPlatform
  bookId: string
  /** The book's canonical page. */
  url: string
  title: string
  author: string
  tags: string[]
  wordCount: number
  coverUrl: string
  description: string
  /** From 1; only on books of a rank list. */
  rank?: number
}

/** One line of a book's catalogue. */
export interface MarketChapterEntry {
  /** Its position, from 1. */
  index: number
  title: string
  url: string
}

export interface MarketChapterContent extends MarketChapterEntry {
  /** Paragraphs joined by line feeds. */
  content: string
}

export type MarketNovelStatus =
  'new' | 'metadata' | 'fetching' | 'downloaded' | 'download_error' | 'analyzed' | 'ai_error'

type MarketRunStatus = 'running' | 'success' | 'error'

export interface MarketNovelRecord extends Omit<MarketNovelCandidate, 'url' | 'rank'> {
  id: number
  projectId: string
  sourceUrl: string
  status: MarketNovelStatus
  createdAt: string
  updatedAt: string
  /** Null when the book was never on a scanned list. */
  latestRank: number | null
  scanCount: number
  /** Chapters with text. */
  chapterCount: number
  analyzedChapterCount: number
  /** Empty when the book was never analysed. */
  latestAnalysisStatus: MarketRunStatus | ''
}

export interface MarketChapterRecord {
  id: number
  chapterIndex: number
  title: string
  sourceUrl: string
  content: string
  status: 'pending' | 'downloaded' | 'error'
  error: string
  updatedAt: string
  outlineJson: (MarketChapterDeconstruction & CutMark) | null
}

export interface MarketChapterOutline {
  chapterIndex: number
  chapterTitle: string
  outline: MarketChapterDeconstruction
}

export interface MarketAnalysis {
  novel: MarketNovelDeconstruction & CutMark
  chapters: MarketChapterOutline[]
}

export interface MarketDeconstructionRecord {
  id: number
  /** As asked for; fewer chapters may have been analysed. */
  chapterLimit: number
  model: string
  status: MarketRunStatus
  error: string
  createdAt: string
  updatedAt: string
  resultJson: MarketAnalysis | null
}

export interface MarketNovelDetail extends MarketNovelRecord {
  /** In the order of the book. */
  chapters: MarketChapterRecord[]
  /** The newest first. */
  deconstructions: MarketDeconstructionRecord[]
}

export interface MarketPipelineProgress {
  runId: number
  projectId: string
  platform: MarketPlatform
  phase: 'scan' | 'metadata' | 'chapters' | 'ai' | 'done'
  status: MarketRunStatus
  /** The line that the author sees. */
  message: string
  current: number
  total: number
  novelId?: number
  title?: string
  error?: string
}

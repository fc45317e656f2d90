// Taking the opening of a book from a rank list apart: chapter by chapter, then as a whole.
import type { ProjectContext, Task } from './common'

interface MarketChapterNode {
  event: string
  purpose: string
  emotion: string
  hook: string
}

/** A chapter as an outline to write by. */
export interface MarketChapterDeconstruction {
  summary: string
  /** In the order of the narration. */
  nodes: MarketChapterNode[]
  reusableTechniques: string[]
}

/** What makes the opening of the book sell. */
export interface MarketNovelDeconstruction {
  genre: string
  openingHook: string
  coreSellingPoint: string
  pacingStructure: string
  targetReaders: string[]
  reusablePatterns: string[]
  risks: string[]
}

interface NovelContext extends ProjectContext {
  platform: string
  novelTitle: string
  novelAuthor: string
  novelTags: readonly string[]
}

interface ChapterContext extends NovelContext {
  chapterIndex: number
  chapterTitle: string
  chapterContent: string
}

interface OpeningContext extends NovelContext {
  description: string
  /** The number of outlines that follow. */
  chapterLimit: number
  chapterOutlines: readonly object[]
}

export interface MarketTasks {
  'market-chapter-deconstruct': Task<ChapterContext, MarketChapterDeconstruction>
  'market-novel-deconstruct': Task<OpeningContext, MarketNovelDeconstruction>
}

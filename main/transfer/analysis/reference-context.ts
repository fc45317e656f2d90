// What can be said of a reference work without a model.
import { parse } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ReferenceStyleMetric } from '@shared/knowledge/types'
import { BLANK_FILE_MESSAGE, countTextCharacters, normalizeNovelText } from '@shared/transfer/imported-text'
import type { TextFileType } from '../reading/file-types'
import { extractKeywords } from './keywords'
import { computeMetrics } from './metrics'
import { buildAnalysisSample, mergeSectionsIntoChunks, pickRepresentativeChunkIndexes, splitChapters } from './sections'

interface TextFigures {
  characterCount: number
  topKeywords: string[]
  metrics: ReferenceStyleMetric[]
}

export interface ReferenceAnalysisChunk extends TextFigures {
  id: string
  label: string
  order: number
  text: string
}

interface ReferenceSource {
  title?: string
  fileName: string
  fileType: TextFileType
}

export interface ReferenceNovelContext extends Required<ReferenceSource>, TextFigures {
  excerpt: string
  analysisSample: string
  chapterCount: number
  analysisChunks: ReferenceAnalysisChunk[]
}

const BOOK_KEYWORD_LIMIT = 10
const CHUNK_KEYWORD_LIMIT = 6
const EXCERPT_LENGTH = 800

async function figuresOf(text: string, chapters: readonly string[], keywordLimit: number): Promise<TextFigures> {
  // Other work gets its turn between two pieces of a book.
  await nextTurn()
  return {
    characterCount: countTextCharacters(text),
    topKeywords: await extractKeywords(text, keywordLimit),
    metrics: computeMetrics(text, chapters),
  }
}

function positionLabel(index: number, total: number): string {
  if (index === 0) return '开篇'
  if (index === total - 1) return '结尾'
  const share = index / (total - 1)
  return share < 1 / 3 ? '前段' : share <= 2 / 3 ? '中段' : '后段'
}

export async function buildAnalysisChunks(chapters: readonly string[]): Promise<ReferenceAnalysisChunk[]> {
  const texts = mergeSectionsIntoChunks(chapters)
  const chunks: ReferenceAnalysisChunk[] = []
  for (const [order, index] of pickRepresentativeChunkIndexes(texts.length).entries()) {
    const text = texts[index] ?? ''
    const label = `${positionLabel(index, texts.length)} ${index + 1}/${texts.length}`
    chunks.push({
      id: `chunk-${index + 1}`,
      label,
      order,
      text,
      ...(await figuresOf(text, [text], CHUNK_KEYWORD_LIMIT)),
    })
  }
  return chunks
}

export async function extractReferenceNovelContextFromText(
  rawText: string,
  { title = '', fileName, fileType }: ReferenceSource,
): Promise<ReferenceNovelContext> {
  const text = normalizeNovelText(rawText)
  if (!text) throw new Error(BLANK_FILE_MESSAGE)
  const chapters = splitChapters(text)
  const [figures, analysisChunks] = await Promise.all([
    figuresOf(text, chapters, BOOK_KEYWORD_LIMIT),
    buildAnalysisChunks(chapters),
  ])
  return {
    title: title.trim() || parse(fileName).name.trim() || '未命名参考作品',
    fileName,
    fileType,
    excerpt: (chapters[0] ?? text).slice(0, EXCERPT_LENGTH),
    analysisSample: buildAnalysisSample(chapters, text),
    chapterCount: Math.max(chapters.length, 1),
    ...figures,
    analysisChunks,
  }
}

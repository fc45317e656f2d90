import { AiTaskError } from '@main/ai/runner/task-run'
import { fateOf, tellsOfLine } from '@shared/ai/fate'
import { hasBeenAnswered } from '@shared/ai/line-faults'
import type { AiContextOf, AiResultOf } from '@shared/ai/tasks/table'
import { tellsOfBalance } from '@shared/cloud/balance'
import type { MarketAnalysis, MarketChapterOutline, MarketNovelCandidate } from '@shared/market/types'
import { errorMessage, isOneOf } from '@shared/values'
import { getDownloadedMarketChapters, type MarketDownloadedChapter } from './library'
import type { OpenRun } from './runs'
import {
  createMarketDeconstruction,
  finishMarketDeconstruction,
  markMarketChapterError,
  updateMarketChapterOutline,
  updateMarketNovelStatus,
  upsertMarketChapter,
} from './store'

const MAX_CHAPTER_LENGTH = 18_000

export type MarketTask = 'market-chapter-deconstruct' | 'market-novel-deconstruct'

/** One AI task, with the settings that the author has chosen. */
export type AskAi = <Kind extends MarketTask>(task: Kind, context: AiContextOf<Kind>) => Promise<AiResultOf<Kind>>

interface MarketNovelWork extends OpenRun {
  novelId: number
  candidate: MarketNovelCandidate
  chapterLimit: number
  /** The last attempt has failed: what it brought is not paid for again. */
  goesOn: boolean
  /** For the record only: `ask` knows its model. */
  model: string
  ask: AskAi
}

export const takingApart = (title: string) => `正在 AI 拆解《${title}》`

/** Adds what is missing to the chapters that are stored. One that cannot be had is noted and passed over. */
async function downloadChapters(work: MarketNovelWork): Promise<MarketDownloadedChapter[]> {
  const { novelId, candidate, chapterLimit, fetcher, signal, withDb } = work
  const held = await withDb((db) => getDownloadedMarketChapters(db, novelId, chapterLimit))
  if (held.length < chapterLimit) {
    const entries = (await fetcher.fetchChapterList(candidate.url)).slice(0, chapterLimit)
    if (entries.length === 0) throw new Error('未找到章节目录')
    for (const entry of entries) {
      if (held.some(({ index }) => index === entry.index)) continue
      try {
        const chapter = await fetcher.downloadChapter(entry)
        signal.throwIfAborted()
        const chapterId = await withDb((db) => upsertMarketChapter(db, novelId, chapter))
        held.push({ ...chapter, chapterId })
      } catch (error) {
        signal.throwIfAborted()
        const reason = errorMessage(error, '章节下载失败')
        await withDb((db) => markMarketChapterError(db, novelId, entry, reason))
      }
    }
  }
  if (held.length === 0) throw new Error('章节正文全部下载失败')
  return held.sort((a, b) => a.index - b.index)
}

/** The line does its work, and the model gives nothing of use for this text: the others need not wait for it. */
function isRefusalOfText(error: unknown): boolean {
  const fate = fateOf(error)
  if (fate) return isOneOf(fate, ['refused', 'unusable'])
  if (!(error instanceof AiTaskError) || tellsOfLine(error) || tellsOfBalance(error)) return false
  const { aiRunMeta: run } = error
  return run.diagnostic?.statusCode === undefined && hasBeenAnswered(run)
}

async function deconstruct(work: MarketNovelWork, chapters: MarketDownloadedChapter[]) {
  const { projectId, candidate, goesOn, ask, withDb } = work
  const { platform, title, author, tags, description } = candidate
  const book = { projectId, platform, novelTitle: title, novelAuthor: author, novelTags: tags }
  const outlines: MarketChapterOutline[] = []
  const refused: string[] = []
  let refusal: unknown

  for (const { chapterId, index: chapterIndex, title: chapterTitle, content, outline: stored } of chapters) {
    const chapterContent = content.slice(0, MAX_CHAPTER_LENGTH)
    const context = { ...book, chapterIndex, chapterTitle, chapterContent }
    try {
      const outline = (goesOn && stored) || (await ask('market-chapter-deconstruct', context))
      if (outline !== stored) await withDb((db) => updateMarketChapterOutline(db, chapterId, outline))
      outlines.push({ chapterIndex, chapterTitle, outline })
    } catch (error) {
      if (!goesOn || !isRefusalOfText(error)) throw error
      refused.push(chapterTitle)
      refusal = error
    }
  }
  if (outlines.length === 0) throw refusal
  const opening = { description, chapterLimit: outlines.length, chapterOutlines: outlines }
  const result: MarketAnalysis = {
    novel: await ask('market-novel-deconstruct', { ...book, ...opening }),
    chapters: outlines,
  }
  return { result, refused }
}

/**
 * Downloads the first chapters of a stored book and takes its opening apart. Answers the titles of those that the model
 * refuses. A failure carries the text to be shown.
 */
export async function processMarketNovel(work: MarketNovelWork): Promise<string[]> {
  const { runId, novelId, candidate, chapterLimit, model, withDb } = work
  const { title } = candidate
  const report = (phase: 'chapters' | 'ai', status: 'running' | 'success' | 'error', message: string, error?: string) =>
    work.report({ phase, status, message, current: 1, total: 1, novelId, title, ...(error && { error }) })

  async function fail(phase: 'chapters' | 'ai', error: unknown, fallback: string): Promise<never> {
    const reason = errorMessage(error, fallback)
    await withDb((db) => updateMarketNovelStatus(db, novelId, phase === 'ai' ? 'ai_error' : 'download_error'))
    report(phase, 'error', `《${title}》${reason}`, reason)
    throw new Error(reason, { cause: error })
  }

  await withDb((db) => updateMarketNovelStatus(db, novelId, 'fetching'))
  report('chapters', 'running', `正在下载《${title}》前 ${chapterLimit} 章`)
  const chapters = await downloadChapters(work).catch((error) => fail('chapters', error, '章节下载失败'))
  await withDb((db) => updateMarketNovelStatus(db, novelId, 'downloaded'))

  report('ai', 'running', takingApart(title))
  const analysis = { novelId, runId, chapterLimit, model }
  const deconstructionId = await withDb((db) => createMarketDeconstruction(db, analysis))
  try {
    const { result, refused } = await deconstruct(work, chapters)
    await withDb((db) => {
      finishMarketDeconstruction(db, deconstructionId, { result })
      updateMarketNovelStatus(db, novelId, 'analyzed')
    })
    report('ai', 'success', `《${title}》拆书完成`)
    return refused
  } catch (error) {
    const reason = errorMessage(error, 'AI 拆书失败')
    await withDb((db) => finishMarketDeconstruction(db, deconstructionId, { error: reason }))
    return fail('ai', error, reason)
  }
}

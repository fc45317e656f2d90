import type { WithDb } from '@main/support/sqlite'
import { LINE_DOWN } from '@shared/ai/line-pause'
import type { AiSettingsInput } from '@shared/ai/types'
import type { RequestOf } from '@shared/channels'
import { clampBookLimit, clampChapterLimit } from '@shared/market/limits'
import type { MarketNovelCandidate, MarketNovelDetail, MarketNovelRecord } from '@shared/market/types'
import { isRecord, trimmedText } from '@shared/values'
import { type AskAi, processMarketNovel, takingApart } from './analysis'
import { getMarketNovelDetail, listMarketNovels } from './library'
import type { MarketRuns, OpenRun } from './runs'
import { type MarketSites, normalizeProjectId, readNovelUrl, readRankUrl } from './sites'
import { insertMarketRankItem, upsertMarketNovel } from './store'

interface MarketPipelinePorts {
  sites: MarketSites
  runs: Pick<MarketRuns, 'run'>
  withDb: WithDb
  askWith(settings: AiSettingsInput, signal: AbortSignal, tell: (isWaiting: boolean) => void): AskAi
}

export function createMarketPipeline({ sites, runs, withDb, askWith }: MarketPipelinePorts) {
  const beingAnalysed = new Set<number>()

  async function analyse(run: OpenRun, novelId: number, candidate: MarketNovelCandidate, request: AnalysisRequest) {
    const { title } = candidate
    // Another window, or this one after a reload, does not know of the run that it began.
    if (beingAnalysed.has(novelId)) throw new Error(`《${title}》正在拆解，请等它结束`)
    const { chapterLimit, goesOn } = request
    const settings = isRecord(request.settings) ? request.settings : {}
    const model = trimmedText(settings.model)
    const ask = askWith(settings, run.signal, (isWaiting) => {
      const message = isWaiting ? `《${title}》${LINE_DOWN}` : takingApart(title)
      run.report({ phase: 'ai', status: 'running', message, current: 1, total: 1, novelId, title })
    })
    beingAnalysed.add(novelId)
    try {
      const refused = await processMarketNovel({ ...run, novelId, candidate, chapterLimit, goesOn, model, ask })
      return refused.length > 0 ? `，模型没有拆出${refused.map((chapter) => `“${chapter}”`).join('、')}` : ''
    } finally {
      beingAnalysed.delete(novelId)
    }
  }

  return {
    /** Stores the books of a list with their ranks. It reads no chapter and asks no AI. */
    async runMarketRankScan(
      request: Partial<RequestOf<'scanMarketRank'>>,
    ): Promise<{ runId: number; novels: MarketNovelRecord[] }> {
      const projectId = normalizeProjectId(request.projectId)
      const sourceUrl = readRankUrl(sites, request.rankUrl)
      const bookLimit = clampBookLimit(request.bookLimit)
      const plan = {
        projectId,
        platform: sites.resolveMarketPlatform(request.platform, sourceUrl),
        sourceUrl,
        mode: 'rank' as const,
        chapterLimit: clampChapterLimit(request.chapterLimit),
        bookLimit,
        failure: '扫榜拆书失败',
      }
      const { runId, found } = await runs.run(plan, async ({ runId, fetcher, report }) => {
        report({ phase: 'scan', status: 'running', message: '正在抓取榜单', current: 0, total: 1 })
        const books = (await fetcher.fetchRankList(sourceUrl, bookLimit)).slice(0, bookLimit)
        const total = books.length
        if (total === 0) throw new Error('榜单中没有找到可分析书籍')
        report({ phase: 'scan', status: 'success', message: `已抓到 ${total} 本书`, current: 1, total: 1 })
        const ids = new Set<number>()
        for (const [position, book] of books.entries()) {
          const { title, rank } = book
          const current = position + 1
          const message = `正在入库 #${rank || current} 《${title}》`
          report({ phase: 'metadata', status: 'running', message, current, total, title })
          await withDb((db) => {
            const novelId = upsertMarketNovel(db, projectId, book)
            if (rank) insertMarketRankItem(db, { runId, novelId, rank, raw: book })
            ids.add(novelId)
          })
        }
        return { found: ids, ending: { message: '榜单加载完成，选择单本书开始拆书', current: total, total } }
      })
      const novels = await withDb((db) => listMarketNovels(db, { projectId }))
      return { runId, novels: novels.filter(({ id }) => found.has(id)) }
    },

    async runMarketSingleNovelAnalysis(
      request: Partial<RequestOf<'analyzeMarketNovel'>>,
      signal?: AbortSignal,
    ): Promise<{ runId: number; novel: MarketNovelDetail }> {
      const projectId = normalizeProjectId(request.projectId)
      const sourceUrl = readNovelUrl(sites, request.novelUrl)
      const platform = sites.resolveMarketPlatform(request.platform, sourceUrl)
      const chapterLimit = clampChapterLimit(request.chapterLimit)
      const plan = { ...SINGLE, projectId, platform, sourceUrl, chapterLimit, failure: '单本拆书失败' }
      const { runId, found } = await runs.run(
        plan,
        async (run) => {
          const metadata = { phase: 'metadata' as const, total: 1 }
          run.report({ ...metadata, status: 'running', message: '正在读取书籍信息', current: 0 })
          const book = await run.fetcher.fetchMetadata(sourceUrl)
          const novelId = await withDb((db) => upsertMarketNovel(db, projectId, book))
          const subject = { novelId, title: book.title }
          run.report({ ...metadata, status: 'success', message: `已入库《${book.title}》`, current: 1, ...subject })
          const { latestAnalysisStatus } = await withDb((db) => getMarketNovelDetail(db, novelId))
          const goesOn = latestAnalysisStatus === 'error'
          const gaps = await analyse(run, novelId, book, { chapterLimit, goesOn, settings: request.settings })
          return { found: novelId, ending: { message: `单本拆书完成${gaps}`, ...subject } }
        },
        signal,
      )
      return { runId, novel: await withDb((db) => getMarketNovelDetail(db, found)) }
    },

    /** Reads neither the book's page again nor a chapter that is stored, and pays for no outline that is there. */
    async retryMarketNovelAnalysis(
      request: Partial<RequestOf<'retryMarketAnalysis'>>,
      signal?: AbortSignal,
    ): Promise<MarketNovelDetail> {
      const novel = await withDb((db) => getMarketNovelDetail(db, request.novelId))
      const { id, projectId, platform, title } = novel
      const sourceUrl = sites.canonicalNovelUrl(platform, novel.bookId, novel.sourceUrl)
      const chapterLimit = clampChapterLimit(request.chapterLimit)
      const subject = { novelId: id, title }
      const plan = { ...SINGLE, projectId, platform, sourceUrl, chapterLimit, failure: '重试拆书失败', subject }
      await runs.run(
        plan,
        async (run) => {
          const analysis = { chapterLimit, goesOn: true, settings: request.settings }
          const gaps = await analyse(run, id, { ...novel, url: sourceUrl }, analysis)
          return { found: id, ending: { message: `重试拆书完成${gaps}`, ...subject } }
        },
        signal,
      )
      return withDb((db) => getMarketNovelDetail(db, id))
    },
  }
}

const SINGLE = { mode: 'single' as const, bookLimit: 1 }

interface AnalysisRequest {
  chapterLimit: number
  goesOn: boolean
  settings?: AiSettingsInput
}

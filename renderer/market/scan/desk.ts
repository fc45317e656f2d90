// What the author does with the market, per project. Runs go on while the panel is closed, so no component owns this.
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import type { Envelope } from '@shared/channels'
import { MARKET_BOOK_LIMIT, MARKET_CHAPTER_LIMIT } from '@shared/market/limits'
import { looksLikeBookAddress } from '@shared/market/sites'
import type { MarketNovelRecord, MarketPipelineProgress, MarketPlatform } from '@shared/market/types'
import { errorMessage } from '@shared/values'
import { reactive } from 'vue'

const FAILED = '市场扫榜操作失败'

export const BOOK_ORDERS = { rank: '榜单名次', updated: '最近更新', scan_count: '上榜次数' }

export interface MarketRunLine extends MarketPipelineProgress {
  startedAt: number
}

export interface MarketDesk {
  readonly projectId: string
  address: string
  bookLimit: number
  chapterLimit: number
  site: MarketPlatform | ''
  order: keyof typeof BOOK_ORDERS
  openNovelId?: number
  /** The address of a book was given: it is opened as soon as it has a name. */
  awaitsBook?: boolean
  /** What was asked for and has not been answered: an address, or the id of a stored book. */
  asked: (string | number)[]
  /** The runs under way, by id. */
  runs: Record<number, MarketRunLine>
  /** How the last run ended, until the next one starts. */
  ending?: { failed: boolean; message: string }
  /** Rises whenever the stored books may have changed. */
  version: number
}

const desks = reactive(new Map<string, MarketDesk>())
let isListening = false

function follow(progress: MarketPipelineProgress): void {
  const desk = marketDesk(progress.projectId)
  const { runId, phase, status, message, novelId } = progress
  desk.version++
  if (phase === 'done') {
    delete desk.runs[runId]
    desk.ending = { failed: status === 'error', message }
    return
  }
  if (phase === 'metadata' && novelId && desk.awaitsBook) {
    desk.openNovelId = novelId
    desk.awaitsBook = false
  }
  desk.runs[runId] = { startedAt: Date.now(), ...desk.runs[runId], ...progress }
}

export function marketDesk(projectId: string): MarketDesk {
  if (!isListening) platformApi.onMarketPipelineProgress(follow)
  isListening = true
  let desk = desks.get(projectId)
  if (!desk) {
    desks.set(projectId, {
      projectId,
      address: '',
      bookLimit: MARKET_BOOK_LIMIT.usual,
      chapterLimit: MARKET_CHAPTER_LIMIT.usual,
      site: '',
      order: 'rank',
      asked: [],
      runs: {},
      version: 0,
    })
    desk = desks.get(projectId)!
  }
  return desk
}

/** A book is taken apart once at a time, and so is an address. */
async function ask(desk: MarketDesk, subject: string | number, send: () => Promise<Envelope>): Promise<void> {
  if (desk.asked.includes(subject)) return
  desk.asked.push(subject)
  desk.ending = undefined
  try {
    const answer = await send()
    if (!answer.success) throw new Error(answer.error || FAILED)
  } catch (error) {
    desk.ending = { failed: true, message: errorMessage(error, FAILED) }
  } finally {
    desk.asked = desk.asked.filter((other) => other !== subject)
    desk.version++
  }
}

/** Shown on every page while the AI works, with the answer as its end. */
function withTask(desk: MarketDesk, name: string, send: () => Promise<Envelope>): Promise<Envelope> {
  const { projectId, chapterLimit } = desk
  const description = `下载前 ${chapterLimit} 章，再由 AI 逐章拆解`
  const task = { key: `market:${projectId}:${name}`, kind: 'reference', label: '拆书', panel: 'market', timeoutMs: 0 }
  return useAppStore().runTrackedAiTask({ ...task, description, projectId }, async () => {
    const answer = await send()
    if (!answer.success) throw new Error(answer.error || FAILED)
    return answer
  })
}

function analyseAddress(desk: MarketDesk, novelUrl: string): Promise<Envelope> {
  const { projectId, chapterLimit } = desk
  const settings = { ...useAppStore().appSettings }
  return withTask(desk, novelUrl, () => platformApi.analyzeMarketNovel({ projectId, novelUrl, chapterLimit, settings }))
}

/** A rank list is scanned, a book taken apart; the host tells what is neither. */
export function readAddress(desk: MarketDesk): Promise<void> {
  const { projectId, bookLimit, chapterLimit } = desk
  const address = desk.address.trim()
  desk.awaitsBook = looksLikeBookAddress(address)
  return ask(desk, address, () =>
    desk.awaitsBook
      ? analyseAddress(desk, address)
      : platformApi.scanMarketRank({ projectId, rankUrl: address, bookLimit, chapterLimit }),
  )
}

/** For a book of which something is stored, and something failed or may be wanted again. */
export function retryBook(desk: MarketDesk, { id: novelId }: Pick<MarketNovelRecord, 'id'>): Promise<void> {
  const { chapterLimit } = desk
  const settings = { ...useAppStore().appSettings }
  return ask(desk, novelId, () =>
    withTask(desk, String(novelId), () => platformApi.retryMarketAnalysis({ novelId, chapterLimit, settings })),
  )
}

/** Reads the book's page first, which a scan may have failed to do. */
export function analyseBook(desk: MarketDesk, { id, sourceUrl }: MarketNovelRecord): Promise<void> {
  return ask(desk, id, () => analyseAddress(desk, sourceUrl))
}

export const isBookBusy = (desk: MarketDesk, novelId: number) =>
  desk.asked.includes(novelId) || Object.values(desk.runs).some((run) => run.novelId === novelId)

// What the author does with the market, per project. Runs go on while the panel is closed, so no component owns this.
import { whileAwaited } from '@renderer/ai/awaited'
import { trackAi } from '@renderer/ai/tracked'
import type { Confirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import type { AiSettingsInput } from '@shared/ai/types'
import type { Envelope } from '@shared/channels'
import { MARKET_BOOK_LIMIT, MARKET_CHAPTER_LIMIT } from '@shared/market/limits'
import { looksLikeBookAddress, parseWebAddress } from '@shared/market/sites'
import type { MarketNovelRecord, MarketPipelineProgress, MarketPlatform } from '@shared/market/types'
import { errorMessage } from '@shared/values'
import { reactive } from 'vue'
import { bookState } from './book-states'

const FAILED = '市场扫榜操作失败'
const STOPPED = '拆书已停止。拆好的章节都在，再拆这本书会接着做。'

export const BOOK_ORDERS = { rank: '榜单名次', updated: '最近更新', scan_count: '上榜次数' }

interface MarketRunLine extends MarketPipelineProgress {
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
  ending?: RunEnding
  /** Rises whenever the stored books may have changed. */
  version: number
}

interface RunEnding {
  outcome: 'done' | 'stopped' | 'failed'
  message: string
}

interface AnalysisOrder {
  chapterLimit: number
  settings: AiSettingsInput
  clientTaskId: string
}

const desks = reactive(new Map<string, MarketDesk>())
let isListening = false

accountResets.add(() => desks.clear())

const failureOf = (message: string): RunEnding =>
  message === TASK_STOPPED ? { outcome: 'stopped', message: STOPPED } : { outcome: 'failed', message }

function follow(progress: MarketPipelineProgress): void {
  const desk = marketDesk(progress.projectId)
  const { runId, phase, status, message, novelId } = progress
  desk.version++
  if (phase === 'done') {
    delete desk.runs[runId]
    desk.ending = status === 'error' ? failureOf(message) : { outcome: 'done', message }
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

async function settled(request: Promise<Envelope>): Promise<void> {
  const answer = await request
  if (!answer.success) throw new Error(answer.error || FAILED)
}

/** A book is taken apart once at a time, and so is an address. */
async function ask(desk: MarketDesk, subject: string | number, send: () => Promise<void>): Promise<void> {
  if (desk.asked.includes(subject)) return
  desk.asked.push(subject)
  desk.ending = undefined
  try {
    await send()
  } catch (error) {
    // Another book must not be opened in its place.
    desk.awaitsBook = false
    desk.ending = failureOf(errorMessage(error, FAILED))
  } finally {
    desk.asked = desk.asked.filter((other) => other !== subject)
    desk.version++
  }
}

/** Every page shows that the AI is at work. */
function analyse(desk: MarketDesk, subject: string | number, send: (order: AnalysisOrder) => Promise<Envelope>) {
  const { projectId, chapterLimit } = desk
  const store = useAppStore()
  const task = {
    key: `market:${projectId}:${subject}`,
    kind: 'reference',
    label: '拆书',
    description: `下载前 ${chapterLimit} 章，再由 AI 逐章拆解`,
    panel: 'market',
    projectId,
    timeoutMs: 0,
  }
  // The host ends it with the window.
  const request = { task: 'market-novel-deconstruct', context: { projectId } }
  return ask(desk, subject, () =>
    trackAi(task, ({ clientTaskId, signal }) => {
      signal.addEventListener('abort', () => platformApi.cancelAiTask(clientTaskId).catch(() => undefined))
      const order = { chapterLimit, settings: { ...store.appSettings }, clientTaskId }
      return whileAwaited(request, settled(send(order)))
    }),
  )
}

/** One click must not pay for a whole book again. */
async function mayRepeat(desk: MarketDesk, book: MarketNovelRecord, confirm: Confirm): Promise<boolean> {
  if (book.status !== 'analyzed') return true
  return confirm({
    title: '重新拆书',
    content: `《${book.title}》已经拆完，点它的书名就能看到结果。重新拆书会再次计费（${desk.chapterLimit + 1} 次 AI 调用），并替换现有的细纲。`,
    positiveText: '重新拆书',
  })
}

/** More chapters are asked for than the last time: the outlines that there are stay, and only the others are paid for. */
async function asksForMore({ chapterLimit }: MarketDesk, { id: novelId, status }: MarketNovelRecord): Promise<boolean> {
  if (status !== 'analyzed') return false
  const answer = await platformApi.getMarketNovelDetail({ novelId })
  const [last] = answer.success ? answer.result.deconstructions : []
  return last !== undefined && last.chapterLimit < chapterLimit
}

async function findStoredBook({ projectId }: MarketDesk, address: string): Promise<MarketNovelRecord | undefined> {
  const path = parseWebAddress(address)?.pathname.split('/')
  const answer = await platformApi.listMarketNovels({ projectId })
  return answer.success ? answer.result.find(({ bookId }) => path?.includes(bookId)) : undefined
}

/** A rank list is scanned, a book taken apart; the host tells what is neither. */
export async function readAddress(desk: MarketDesk, confirm: Confirm): Promise<void> {
  const { projectId, bookLimit, chapterLimit } = desk
  const address = desk.address.trim()
  desk.awaitsBook = false
  if (!looksLikeBookAddress(address)) {
    const request = { projectId, rankUrl: address, bookLimit, chapterLimit }
    return ask(desk, address, () => settled(platformApi.scanMarketRank(request)))
  }
  const book = await findStoredBook(desk, address)
  if (book && (await asksForMore(desk, book))) {
    desk.openNovelId = book.id
    return retryBook(desk, book)
  }
  if (book && !(await mayRepeat(desk, book, confirm))) return
  desk.awaitsBook = true
  return analyse(desk, address, (order) => platformApi.analyzeMarketNovel({ ...order, projectId, novelUrl: address }))
}

/** Reads the book's page first, which a scan may have failed to do. */
export async function analyseBook(desk: MarketDesk, book: MarketNovelRecord, confirm: Confirm): Promise<void> {
  const { projectId } = desk
  const { id, sourceUrl } = book
  if (await asksForMore(desk, book)) return retryBook(desk, book)
  if (!(await mayRepeat(desk, book, confirm))) return
  return analyse(desk, id, (order) => platformApi.analyzeMarketNovel({ ...order, projectId, novelUrl: sourceUrl }))
}

/** Downloads and pays for only what is missing. */
export function retryBook(desk: MarketDesk, { id: novelId }: MarketNovelRecord): Promise<void> {
  return analyse(desk, novelId, (order) => platformApi.retryMarketAnalysis({ ...order, novelId }))
}

/** The host goes on with a book when the page that asked for it is loaded anew: then only the record tells. */
export const isBookBusy = (desk: MarketDesk, book: MarketNovelRecord) =>
  desk.asked.includes(book.id) ||
  Object.values(desk.runs).some((run) => run.novelId === book.id) ||
  bookState(book).fill === 'busy'

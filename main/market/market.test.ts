// Scans and analyses over made-up sites, on a real database.
import { createRunningWork } from '@main/ai/runner/running-work'
import { AiTaskError } from '@main/ai/runner/task-run'
import { assertSamePayer } from '@main/cloud/payer'
import { deleteProjectLocalRecords } from '@main/projects/purge-records'
import { accepted, openSeededWorkspace, openTestWorkspace } from '@main/workspace/testing'
import type { AiTaskPayload } from '@shared/ai/types'
import { deferred } from '@shared/async/waits'
import type { PublicSession } from '@shared/cloud/types'
import type { MarketPipelineProgress } from '@shared/market/types'
import { aPayload } from '@shared/testing/builders'
import { startNovelSites } from '@tests/harness/novel-sites'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startMarket } from './start'

const CHAPTER = { summary: '立住难处', nodes: [], reusableTechniques: [] }
const projectId = 'p1'

let sites: Awaited<ReturnType<typeof startNovelSites>>
beforeEach(async () => {
  sites = await startNovelSites()
  onTestFinished(sites.close)
  const chapters = ['一', '二', '三'].map((number) => `第${number}次，灯在水上亮了起来。`)
  sites.books = {
    11: { title: '夜渡', tags: ['仙侠'], chapters },
    12: { title: '潮信', chapters },
    13: { title: '灯船' },
  }
})

async function open(workspace?: ReturnType<typeof openTestWorkspace>) {
  const { store, channels, dataDirectory } = workspace ?? (await openSeededWorkspace(aPayload()))
  const asked: AiTaskPayload[] = []
  const recorded: unknown[] = []
  const model = { answer: async (_request: AiTaskPayload): Promise<object> => CHAPTER }
  const work = createRunningWork()
  const lifecycle = startMarket({
    channels,
    env: sites.env,
    workspace: store,
    desktop: {
      async renderHtml(address) {
        const { pathname } = new URL(address)
        sites.requests.push(`rendered ${pathname}`)
        if (sites.faultOf(pathname)) throw new Error('页面加载超时')
        return sites.qidianPage(pathname) ?? ''
      },
    },
    ai: {
      withCancellableAiTask: work.withCancellableAiTask,
      async runAiTask(request, _knowledge, signal) {
        asked.push(structuredClone(request))
        const stopped = new Promise<never>((_, reject) =>
          signal?.addEventListener('abort', () => reject(new Error('stopped'))),
        )
        const result = await Promise.race([model.answer(request), stopped])
        return { result: { ...result }, meta: { task: request.task } as never, text: '' }
      },
      recordRun(meta) {
        recorded.push(meta)
        return meta as never
      },
    },
  })
  const progress = (): MarketPipelineProgress[] => channels.events('onMarketPipelineProgress')
  /** Resolves once the model is asked, which then never answers. */
  function holdModel(): Promise<void> {
    const held = deferred<void>()
    model.answer = () => {
      held.resolve()
      return new Promise(() => {})
    }
    return held.promise
  }
  return {
    ...channels,
    work,
    holdModel,
    store,
    dataDirectory,
    lifecycle,
    asked,
    recorded,
    model,
    progress,
    db: await store.ensureWorkspaceDb(),
  }
}

test('a scan ranks every book once, loses nothing to a broken page, and tells of a rise', async () => {
  const { invoke, db, asked, progress } = await open()
  const rankUrl = sites.rankUrl('qidian')
  sites.rank = ['11', '13', '12', '14']
  sites.faults = { '/13/': 500, '/13': 500 }
  const first = accepted(await invoke('scanMarketRank', { projectId, rankUrl, bookLimit: 3 })).result
  expect(first.novels.map(({ title, latestRank, status }) => [title, latestRank, status])).toEqual([
    ['潮信', 3, 'metadata'],
    ['起点书籍 13', 2, 'metadata'],
    ['夜渡', 1, 'metadata'],
  ])
  expect(progress().map(({ phase, status, message }) => [phase, status, message])).toEqual([
    ['scan', 'running', '正在抓取榜单'],
    ['scan', 'success', '已抓到 3 本书'],
    ['metadata', 'running', '正在入库 #1 《夜渡》'],
    ['metadata', 'running', '正在入库 #2 《起点书籍 13》'],
    ['metadata', 'running', '正在入库 #3 《潮信》'],
    ['done', 'success', '榜单加载完成，选择单本书开始拆书'],
  ])

  sites.rank = ['12', '11']
  sites.faults = { '/11/': 500, '/11': 500 }
  accepted(await invoke('scanMarketRank', { projectId, rankUrl }))
  const changes = 'SELECT rank_change FROM market_rank_items WHERE run_id = 2 ORDER BY rank'
  expect(db.prepare(changes).pluck().all()).toEqual([2, -1])
  const list = async (more: object) =>
    accepted(await invoke('listMarketNovels', { projectId, ...more })).result.map(({ title }) => title)
  expect(await list({ sortBy: 'rank' })).toEqual(['潮信', '夜渡', '起点书籍 13'])
  expect(await list({ keyword: '仙俠' })).toEqual(['夜渡'])
  expect(await list({ platform: 'fanqie' })).toEqual([])
  expect(asked).toEqual([])
})

test('a list of the second site is asked for by its category', async () => {
  const { invoke } = await open()
  sites.rank = ['12']
  const scan = { projectId, rankUrl: sites.rankUrl('fanqie'), platform: 'qidian' }
  expect(accepted(await invoke('scanMarketRank', scan)).result.novels).toMatchObject([
    { title: '潮信', platform: 'fanqie' },
  ])
  const query = 'app_id=2503&rank_list_type=3&offset=0&limit=5&category_id=35&rank_version=7&gender=1&rankMold=2'
  expect(sites.requests).toEqual(['fanqie /rank', `fanqie /api/rank/category/list?${query}`, 'fanqie /page/12'])
})

test('bad input asks no site and leaves no trace', async () => {
  const { invoke, db, progress } = await open()
  const evil = 'https://evil.example/?qidian.com/rank/'
  const answers = await Promise.all([
    invoke('scanMarketRank', { projectId, rankUrl: evil }),
    invoke('scanMarketRank', { projectId: ' ', rankUrl: sites.rankUrl('qidian') }),
    invoke('analyzeMarketNovel', { projectId, novelUrl: evil }),
    invoke('analyzeMarketNovel', { projectId, novelUrl: '' }),
    invoke('retryMarketAnalysis', { novelId: -1 }),
    invoke('retryMarketAnalysis', { novelId: 99 }),
  ])
  expect(answers).toEqual(
    [
      '请提供起点或番茄的榜单链接',
      '缺少项目 ID',
      '请提供起点或番茄的小说主页链接',
      '缺少小说链接',
      '缺少市场书籍 ID',
      '未找到市场书籍',
    ].map((error) => ({ success: false, error })),
  )
  expect([sites.requests, progress(), db.prepare('SELECT * FROM market_scan_runs').all()]).toEqual([[], [], []])
  expect(await invoke('scanMarketRank', { projectId, rankUrl: sites.rankUrl('qidian') })).toMatchObject({
    error: '榜单中没有找到可分析书籍',
  })
  expect(progress().at(-1)).toMatchObject({ phase: 'done', status: 'error', error: '榜单中没有找到可分析书籍' })
})

test('an analysis goes on without a chapter, and a retry fetches only that one', async () => {
  const { invoke, asked, recorded, progress } = await open()
  const long = '灯'.repeat(30_000)
  sites.books['11']!.chapters = ['第一章的灯亮了。', '第二章的灯灭了。', long]
  sites.faults = { '/11/2/': 500 }
  const request = { projectId, novelUrl: sites.bookUrl('qidian', '11'), chapterLimit: 4, settings: { model: 'm1' } }
  const { novel } = accepted(await invoke('analyzeMarketNovel', request)).result
  expect(novel.chapters.map(({ status, error, content }) => [status, error, content.length])).toEqual([
    ['downloaded', '', 8],
    ['error', '页面加载超时', 0],
    ['downloaded', '', 30_000],
  ])
  expect(novel).toMatchObject({ status: 'analyzed', chapterCount: 2, analyzedChapterCount: 2 })
  expect(novel.deconstructions).toMatchObject([
    {
      status: 'success',
      chapterLimit: 4,
      model: 'm1',
      resultJson: { chapters: [{ chapterIndex: 1 }, { chapterIndex: 3 }] },
    },
  ])
  expect(asked.map(({ context }) => context.chapterLimit ?? String(context.chapterContent).length)).toEqual([
    8, 18_000, 2,
  ])
  expect(recorded).toHaveLength(3)

  sites.faults = {}
  sites.requests.length = 0
  const { novelId } = { novelId: novel.id }
  const retried = accepted(await invoke('retryMarketAnalysis', { novelId, chapterLimit: 3 })).result
  expect(sites.requests).toEqual(['rendered /book/11/catalog', 'rendered /chapter/11/2/'])
  expect(retried).toMatchObject({ chapterCount: 3, chapters: [{}, { status: 'downloaded', error: '' }, {}] })
  expect(progress().at(-1)).toMatchObject({ message: '重试拆书完成', novelId, title: '夜渡' })
  sites.requests.length = 0
  accepted(await invoke('retryMarketAnalysis', { novelId, chapterLimit: 3 }))
  expect(sites.requests).toEqual([])
})

test('a retry pays for no outline again, and passes over a chapter that the model refuses, but not a failing line', async () => {
  const { invoke, model, asked, progress } = await open()
  const failed = (error: string, meta: object) => new AiTaskError(new Error(error), { error, ...meta } as never)
  const refusal = failed('AI 返回结果未通过校验', { responsePreview: '抱歉，我无法处理这段内容。' })
  let failure = refusal
  model.answer = async ({ context }) => {
    if (context.chapterIndex === 2) throw failure
    return CHAPTER
  }
  const request = { projectId, novelUrl: sites.bookUrl('qidian', '11') }
  expect(await invoke('analyzeMarketNovel', request)).toMatchObject({ success: false })
  const [{ id: novelId } = { id: 0 }] = accepted(await invoke('listMarketNovels', { projectId })).result
  const places = () => asked.splice(0).map(({ context }) => context.chapterIndex)
  expect(places()).toEqual([1, 2])

  failure = failed('写作模型请求失败（502）：模型服务暂时不能回答', { diagnostic: { statusCode: 502 } })
  expect(await invoke('retryMarketAnalysis', { novelId })).toMatchObject({ success: false })
  expect(places()).toEqual([2])
  failure = refusal
  expect(accepted(await invoke('retryMarketAnalysis', { novelId })).result).toMatchObject({ status: 'analyzed' })
  expect(progress().at(-1)?.message).toMatch(/^重试拆书完成，模型没有拆出“.+”$/)
  expect(places()).toEqual([2, 3, undefined])

  model.answer = async () => CHAPTER
  accepted(await invoke('analyzeMarketNovel', request))
  expect(places()).toEqual([1, 2, 3, undefined])
})

test('a failed outline keeps the earlier one and all texts; a book without text asks no AI', async () => {
  const { invoke, model, asked, recorded, progress } = await open()
  model.answer = async ({ context }) => {
    if (context.chapterIndex === 2) throw new AiTaskError(new Error(), { error: 'AI 返回结果未通过校验' } as never)
    return CHAPTER
  }
  const analyse = (id: string) => invoke('analyzeMarketNovel', { projectId, novelUrl: sites.bookUrl('qidian', id) })
  expect(await analyse('11')).toEqual({ success: false, error: 'AI 返回结果未通过校验' })
  expect(recorded).toHaveLength(2)
  const [listed] = accepted(await invoke('listMarketNovels', { projectId })).result
  expect(listed).toMatchObject({ status: 'ai_error', chapterCount: 3, analyzedChapterCount: 1 })
  expect(progress().slice(-2)).toMatchObject([
    { phase: 'ai', status: 'error', message: '《夜渡》AI 返回结果未通过校验' },
    { phase: 'done', status: 'error', message: 'AI 返回结果未通过校验' },
  ])

  asked.length = 0
  expect(await analyse('13')).toMatchObject({ error: '未找到章节目录' })
  sites.faults = { '/12/1/': 500, '/12/2/': 500, '/12/3/': 500 }
  expect(await analyse('12')).toMatchObject({ error: '章节正文全部下载失败' })
  const statuses = accepted(await invoke('listMarketNovels', { projectId })).result.map(({ status }) => status)
  expect([statuses, asked]).toEqual([['download_error', 'download_error', 'ai_error'], []])
})

test('a book waits for a line that is down and asks for no chapter twice; a quit does not wait', async () => {
  onTestFinished(() => void vi.useRealTimers())
  const { invoke, lifecycle, model, asked, progress } = await open()
  const refused = new AiTaskError(new Error(), { error: '写作模型请求失败', diagnostic: { statusCode: 503 } } as never)
  const isWaiting = () => progress().at(-1)?.message === '《夜渡》线路暂时不通，稍后自动接着做'
  let refusals = 2
  model.answer = async ({ context }) => {
    if (context.chapterIndex !== 2 || refusals-- <= 0) return CHAPTER
    if (!vi.isFakeTimers()) vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
    throw refused
  }
  const analyse = () => invoke('analyzeMarketNovel', { projectId, novelUrl: sites.bookUrl('qidian', '11') })
  const whole = analyse()
  await vi.waitUntil(isWaiting)
  await vi.advanceTimersByTimeAsync(2 * 60_000)
  accepted(await whole)
  expect(asked.map(({ context }) => context.chapterIndex)).toEqual([1, 2, 2, 2, 3, undefined])

  vi.useRealTimers()
  model.answer = () => Promise.reject(refused)
  const stopped = analyse()
  await vi.waitUntil(isWaiting)
  await lifecycle.finish?.()
  expect(await stopped).toMatchObject({ error: '任务被中断，请重试' })
  expect(asked).toHaveLength(7)
})

test('who comes next does not pay for the rest of a book', async () => {
  const { invoke, model } = await open()
  const [author, next] = ['u1', 'u2'].map((id) => ({ user: { id } }) as PublicSession)
  const sessions = [author, next]
  model.answer = async () => {
    assertSamePayer(sessions.shift() ?? (next as PublicSession))
    return CHAPTER
  }
  const analyse = () => invoke('analyzeMarketNovel', { projectId, novelUrl: sites.bookUrl('qidian', '11') })
  expect(await analyse()).toMatchObject({ success: false, error: expect.stringContaining('登录的账号或团队换了') })
  accepted(await analyse())
})

test('a book is taken apart once at a time, whoever asks again', async () => {
  const studio = await open()
  const asked = studio.holdModel()
  const request = { projectId, novelUrl: sites.bookUrl('qidian', '11') }
  const answer = studio.invoke('analyzeMarketNovel', request)
  await asked
  expect(await studio.invoke('analyzeMarketNovel', request)).toMatchObject({
    error: '《夜渡》正在拆解，请等它结束',
  })
  await studio.lifecycle.finish?.()
  await answer
})

test('an author stops an analysis, and the next one goes on from what was read', async () => {
  const { invoke, model, asked, work, db } = await open()
  const held = deferred<void>()
  model.answer = async ({ context }) => {
    if (context.chapterIndex !== 2) return CHAPTER
    held.resolve()
    return new Promise(() => {})
  }
  const request = { projectId, novelUrl: sites.bookUrl('qidian', '11'), clientTaskId: 'task-1' }
  const answer = invoke('analyzeMarketNovel', request)
  await held.promise
  expect(work.cancel('task-1')).toBe(true)
  expect(await answer).toEqual({ success: false, error: '任务已停止' })
  expect(db.prepare('SELECT error FROM market_scan_runs').pluck().all()).toEqual(['任务已停止'])
  model.answer = async () => CHAPTER
  accepted(await invoke('analyzeMarketNovel', request))
  expect(asked.map(({ context }) => context.chapterIndex)).toEqual([1, 2, 2, 3, undefined])
})

test('a run that the end of the studio cut off is told as such, at a quit and after a crash', async () => {
  const studio = await open()
  const asked = studio.holdModel()
  const novelUrl = sites.bookUrl('fanqie', '11')
  const answer = studio.invoke('analyzeMarketNovel', { projectId, novelUrl })
  await asked
  studio.db.exec(`INSERT INTO market_scan_runs SELECT 9, project_id, platform, source_url, mode, chapter_limit, book_limit,
    status, error, started_at, finished_at FROM market_scan_runs`)
  await studio.lifecycle.finish?.()
  expect(await answer).toMatchObject({ error: '任务被中断，请重试' })

  studio.db.exec(
    "UPDATE market_novels SET status = 'fetching'; UPDATE market_deconstructions SET status = 'running', error = ''",
  )
  const next = await open(openTestWorkspace({ dataDirectory: studio.dataDirectory }))
  const [novel] = accepted(await next.invoke('listMarketNovels', { projectId })).result
  expect(novel).toMatchObject({ status: 'download_error', latestAnalysisStatus: 'error', chapterCount: 3 })
  const runs = next.db
    .prepare("SELECT error FROM market_scan_runs WHERE status = 'error' AND finished_at <> ''")
    .pluck()
  expect(runs.all()).toEqual(['任务被中断，请重试', '任务被中断，请重试'])
})

test('the deletion of a project ends its run and takes all its rows', async () => {
  const { invoke, holdModel, store, db } = await open()
  const asked = holdModel()
  sites.rank = ['11']
  accepted(await invoke('scanMarketRank', { projectId, rankUrl: sites.rankUrl('qidian') }))
  const novelUrl = sites.bookUrl('qidian', '11')
  const answer = invoke('analyzeMarketNovel', { projectId, novelUrl })
  await asked
  await store.steps.lockForDeletion(projectId, async () => {
    expect(await invoke('analyzeMarketNovel', { projectId, novelUrl })).toMatchObject({
      error: '项目正在删除，无法扫榜',
    })
    await store.steps.closeForDeletion({ projectId, chapterIds: [], deletedOnly: false })
    deleteProjectLocalRecords(db, projectId)
  })
  expect(await answer).toMatchObject({ error: '项目正在删除' })
  const tables = ['novels', 'scan_runs', 'rank_items', 'chapters', 'deconstructions']
  expect(tables.flatMap((name) => db.prepare(`SELECT * FROM market_${name}`).all())).toEqual([])
})

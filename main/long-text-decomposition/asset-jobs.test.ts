/*
 * Drives asset jobs through the channel against a local cloud and checks where they come to rest,
 * what units and results they store, and which requests reached the cloud. Each test begins with
 * startTestLongText, and faults or queued replies are set before the request that should meet
 * them. Requests are told apart by task type, and many tests compare their number, since one
 * request too many is the failure they look for. Jobs started in one test share a store, so a
 * later one can build on the readings of an earlier one.
 */
import { WRITING_LINES } from '@local-cloud/routes/models'
import { startLocalCloud } from '@local-cloud/start'
import { temporaryDirectory } from '@main/support/testing'
import { waitUntil } from '@tests/waits'
import { describe, expect, it, onTestFinished } from 'vitest'
import { chaptersOf, startTestLongText } from './testing'

const READING = 'long-text-asset-reading'
const SIX = chaptersOf(...[1, 2, 3, 4, 5, 6].map((day) => `渡口的第${day}天。\n船夫撑篙而来。`))
/** One block. */
const TWO = chaptersOf('雨停的时候，林晚上了船。', '她用铜钥匙开了门。')
/**
 * Full mode makes defineJob turn reuseReadingResults off. Without it a second job over the same
 * chapters would take over the first one's readings and send no reading request for a fault or a
 * protocol to act on.
 */
const FRESH = { assetExtractionMode: 'full' } as const
const isReading = ({ taskType }: { taskType: string }) => taskType === READING

/** Hands in the first chapter that the request asks for, with these people. */
function firstChapter(characters: unknown[], part = {}) {
  // The reply is a function because the ids it must quote are known only once the request has been
  // sent.
  return ({ prompt }: { prompt: string }) => {
    const [, unitId, chunkId] = /"unitId":"(.+?)","chunkId":"(.+?)"/.exec(prompt) ?? []
    const data = { cards: [{ chunkId, characters, scenes: [], props: [] }] }
    // The part is spread beside data, not into it, so partId and more belong to the submitted item
    // and not to its cards.
    return { toolCalls: [{ name: 'submit_decomposition', arguments: { items: [{ unitId, data, ...part }] } }] }
  }
}
const person = (name: string, aliases: string[] = []) => ({ name, aliases, description: '乘客', sources: ['p0001'] })

describe('an asset job through the channel', () => {
  it('reads, registers and integrates on both protocols, and tells the page that asked', async () => {
    const { start, ask, channels, runs } = await startTestLongText()
    for (const model of [WRITING_LINES.chat, WRITING_LINES.responses]) {
      const job = await start({ chapters: SIX, configuration: FRESH }, model)
      expect(await job.atRest()).toMatchObject({
        status: 'awaiting_review',
        usage: { outputTokens: expect.any(Number) },
      })
      const units = await job.units()
      const titles = ['通读主控 · 2项', '名册员 · 分片 1', '全局名册 · 覆盖检查', '范围、证据与结果完整性检查']
      // The expected titles may stand among others and in any order; only their absence fails.
      expect(units.map(({ title }) => title)).toEqual(expect.arrayContaining(titles))

      for (const assetType of ['characters', 'scenes', 'props'] as const) {
        const resultId = units.find(({ kind }) => kind === assetType)!.resultId!
        const { data } = await ask({ operation: 'results', ...job.access, resultId })
        expect(data).toMatchObject({ assetReviewWriteEligible: true })
        // The acknowledgement names the result that was just read, and the configuration that
        // comes back must hold that same id under its asset type.
        const { configuration } = await ask({ operation: 'acknowledge-assets', ...job.access, assetType, resultId })
        expect(configuration.reviewAcknowledged?.[assetType]).toBe(resultId)
      }
    }
    const told = channels.sent.filter(({ member }) => member === 'onLongTextDecompositionProgress')
    expect(told.at(-1)).toMatchObject({ windowId: 'window-1', payload: { status: 'awaiting_review' } })
    const cost = { usage: { totalTokens: expect.any(Number) }, status: 'success' }
    // The log has one entry for each of the two jobs, however often they reported, because
    // describeJobRun builds the id from the job's id. The array match also checks the length, so a
    // third entry would fail.
    expect([...runs.values()]).toMatchObject([cost, cost])
  })

  it('stops early, and says why, when the model only talks', async () => {
    const { start, cloud } = await startTestLongText()
    // There are far more replies than the job may use, so it has to stop by its own decision and
    // not because the queue ran dry.
    cloud.queueReply('*', ...Array.from({ length: 600 }, () => '好的，这一部分我已经读完了。'))
    // The sentence has 7 characters, so a chapter comes to 900 × 7 = 6300 plus a short first line.
    // That stays just under the 6500 characters that defineJob sets for a chunk.
    const day = (number: number) => `渡口的第${number}天。\n${'船夫撑篙而来。'.repeat(900)}`
    const job = await start({ chapters: chaptersOf(...Array.from({ length: 100 }, (_, at) => day(at))) })
    expect(await job.atRest()).toMatchObject({ status: 'blocked', error: expect.stringContaining('没有调用工具') })
    // With a hundred chapters of this size, 33 requests show that the job gave up early instead of
    // failing its way through the whole book.
    expect(cloud.requests.filter(({ taskType }) => taskType).length).toBeLessThanOrEqual(33)
  })

  it('outlasts any number of pauses, repeats a request only with consent, and goes on over a changed text only when told to', async () => {
    const { start, cloud, requests, ask } = await startTestLongText()
    cloud.fault({ taskType: READING, stall: 'body', times: 4 })
    const job = await start({ chapters: TWO })
    // Goes past job.resume so that the test can choose the chapters and keepsSource itself. It
    // always consents to repeating a request of unknown outcome.
    const resume = (chapters = TWO, keepsSource = false) =>
      ask({ operation: 'resume', ...job.access, chapters, retryUnknown: true, keepsSource })
    for (const round of [1, 2, 3, 4]) {
      const request = await cloud.waitForRequest(isReading, round)
      expect(await job.pause()).toMatchObject({ status: 'paused', counts: { unknown: 1 } })
      expect(await request.ended).toEqual({ closedByClient: true })
      // The fourth pause is left standing, so that the resume without consent below still finds
      // one unknown request.
      if (round < 4) await resume()
    }
    const toModels = () => cloud.requests.filter(({ taskType }) => taskType)
    // Counted before the two refusals that follow, to show that neither the resume without consent
    // nor the changed text sends anything to a model.
    const sent = toModels().length
    expect(await job.resume()).toMatchObject({ status: 'blocked', counts: { unknown: 1 } })
    const changed = chaptersOf('雨停了。', TWO[1]!.text)
    await expect(resume(changed)).rejects.toThrow('来源正文已变化，旧成果保留')
    expect(toModels()).toHaveLength(sent)

    await resume(changed, true)
    expect((await job.atRest()).status).toBe('awaiting_review')
    // Consent to keep the source means going on with the text frozen at the start: the new first
    // chapter must not turn up in the prompt.
    expect(requests(READING).at(-1)?.prompt).not.toContain('雨停了')
    const twin = await start({ chapters: TWO })
    expect((await twin.atRest()).status).toBe('awaiting_review')
    // Four paused requests and the one that finished make 5. The twin adds none, because it has
    // the same chapters and does not ask for full mode, so it reuses the stored reading.
    expect(requests(READING)).toHaveLength(5)
  })

  it('does not repeat unasked a request whose reply was lost on the way', async () => {
    const { start, cloud, requests } = await startTestLongText()
    for (const model of [WRITING_LINES.chat, WRITING_LINES.responses]) {
      // The line closes once before any answer and once in the middle of the body. In both cases
      // the model may have done the work already, so the outcome counts as unknown and not as
      // failed.
      for (const close of ['before-answer', 'in-body'] as const) {
        const sent = requests(READING).length
        cloud.fault({ taskType: READING, close })
        const job = await start({ chapters: TWO, configuration: FRESH }, model)
        expect(await job.atRest()).toMatchObject({ status: 'blocked', counts: { unknown: 1 } })
        expect(requests(READING)).toHaveLength(sent + 1)
      }
    }
  })

  it('stops when the line breaks off those that lead the job, too, and asks none of the others', async () => {
    const { start, cloud, requests } = await startTestLongText()
    const chapters = chaptersOf(...Array.from({ length: 164 }, (_, day) => `渡口的第${day}天。`))
    // The fault would last for 100 requests, so the count of 6 below is the job's own limit. The
    // handle is kept to lift the fault before the resume.
    const line = cloud.fault({ taskType: 'long-text-coordinator', close: 'before-answer', times: 100 })
    const job = await start({ chapters })
    expect(await job.atRest()).toMatchObject({ status: 'blocked', error: expect.stringContaining('线路连续中断') })
    expect(requests('long-text-coordinator')).toHaveLength(6)
    line.release()
    expect((await job.resume()).status).toBe('awaiting_review')
  })

  it('loses no attempt to a cloud that is busy, away or unpaid', async () => {
    const dataDir = temporaryDirectory()
    const { start, cloud, ask } = await startTestLongText({ dataDir })
    // Four busy answers come first, then one about the missing balance. The tiny retry-after keeps
    // the waits between them short.
    cloud.fault({ taskType: READING, status: 503, headers: { 'retry-after': '0.01' }, times: 4 })
    cloud.fault({ taskType: READING, status: 400, body: { message: '余额不足' } })
    const job = await start({ chapters: TWO })
    // The unpaid request stops the job, yet its unit is counted neither as failed nor as unknown,
    // so a resume can go on without a retry.
    expect(await job.atRest()).toMatchObject({ status: 'blocked', counts: { failed: 0, unknown: 0 } })
    expect((await job.units()).find(({ input }) => input?.tansyBlock)?.error).toContain('余额不足')

    await cloud.stop()
    // Remembers the last event so far, so that the wait below counts only the activity of the
    // resume.
    const { lastSequence: afterSequence } = await job.atRest()
    // Not awaited here: the resume has to run into the stopped cloud first, and can finish only
    // after the restart below.
    const resumed = job.resume()
    // The mark of a sent request is set and taken back.
    await waitUntil(async () => {
      const { items } = await ask({ operation: 'events', ...job.access, afterSequence })
      return items.filter(({ kind }) => kind === 'unit.activity').length >= 2
    })
    onTestFinished((await startLocalCloud({ dataDir })).stop)
    expect((await resumed).status).toBe('awaiting_review')
    // Busy answers, the unpaid one and the time without a cloud must all leave the count at the
    // one attempt that succeeded.
    expect(Math.max(...(await job.units()).map(({ attemptCount }) => attemptCount))).toBe(1)
  })

  it('gives up on a model that only talks, and sends less after replies that were cut off', async () => {
    const { start, cloud, requests, ask } = await startTestLongText()
    const cut = { text: '我先', cutOff: true }
    // The first three replies call no tool and use up one attempt: the first answer and two
    // reminders. The fourth then hands in the first chapter, so that only the second is still
    // missing when the cut replies begin.
    cloud.queueReply(READING, '好的', '好的', '完成了', firstChapter([person('林晚')]))
    cloud.queueReply(READING, cut, cut, cut)
    const job = await start({ chapters: TWO })
    expect((await job.atRest()).status).toBe('blocked')
    const block = (await job.units()).find(({ input }) => input?.tansyBlock)!
    expect(block.errorCode).toBe('OUTPUT_BUDGET_EXHAUSTED')
    const { items } = await ask({ operation: 'attempts', ...job.access, unitId: block.id })
    expect(items[0]?.error).toBe(
      '模型仍未通过 submit_decomposition 成功提交当前阶段结果（已自动提示补交 2 次）。请重试当前阶段或检查模型的工具调用支持。',
    )

    // The second submission uses part a again, which is already stored, so it must be refused.
    // Part b has no more flag and completes the chapter. The result therefore holds 路人0 and 路人2,
    // but not 路人1.
    const parts = [{ partId: 'a', more: true }, { partId: 'a' }, { partId: 'b' }]
    cloud.queueReply(READING, ...parts.map((part, at) => firstChapter([person(`路人${at}`)], part)))
    expect((await job.retry(block.id)).status).toBe('awaiting_review')
    const last = requests(READING).at(-1)!
    // After the cut replies the retry asks for smaller submissions, one chapter and at most six
    // assets in each part. The chapter handed in before the block is not sent again.
    expect(last.prompt).toContain('"chaptersPerSubmission":1,"maxAssetsPerPart":6')
    expect(last.prompt).not.toContain('雨停的时候')
    expect(last.text).toContain('已暂存分段不可覆盖')
    // A block can manage several units over its retries; the last one with its id carries the
    // result of this retry.
    const resultId = (await job.units()).findLast(({ input }) => input?.managedBy === block.id)!.resultId!
    const { data } = await ask({ operation: 'results', ...job.access, resultId })
    expect(data).toMatchObject({ cards: [{ characters: [{ name: '路人0' }, { name: '路人2' }] }] })
  })

  it('loses one refused chapter, and not the book', async () => {
    const { start, cloud, requests, ask } = await startTestLongText()
    const refusal = { taskType: READING, status: 400, body: { message: '内容未通过审核' } }
    const failedBlock = async () =>
      (await job.units()).find(({ status, kind }) => status === 'failed' && kind === 'reading')!
    cloud.fault(refusal)
    const job = await start({ chapters: TWO })
    expect((await job.atRest()).status).toBe('blocked')
    // The second refusal meets the reread of a single chapter, which the retry makes out of the
    // failed block of two.
    cloud.fault(refusal)
    expect((await job.retry((await failedBlock()).id, true)).status).toBe('blocked')
    const refused = await failedBlock()
    expect(refused.title).toContain('单章重读')
    expect((await job.retry(refused.id, true)).status).toBe('awaiting_review')
    const { assetExtractionRecords } = await ask({ operation: 'source', ...job.access })
    // One record for two chapters: the refused one is left out of the results and is not recorded
    // as read.
    expect(assetExtractionRecords).toHaveLength(1)
    const characters = (await job.units()).find(({ kind }) => kind === 'characters')!
    const { data } = await ask({ operation: 'results', ...job.access, resultId: characters.resultId! })
    expect(data).toMatchObject({ assetPayload: { characters: [{ chapterTitles: [expect.any(String)] }] } })

    const sent = requests(READING).length
    const twin = await start({ chapters: TWO })
    expect((await twin.atRest()).status).toBe('awaiting_review')
    // The twin reuses the chapter that was read and asks only for the refused one, hence one more
    // request and two records in the end.
    expect(requests(READING)).toHaveLength(sent + 1)
    expect((await ask({ operation: 'source', ...twin.access })).assetExtractionRecords).toHaveLength(2)
  })

  it('follows a quoted alias into another chapter, and reads nothing else', async () => {
    const { start, cloud, requests, ask } = await startTestLongText()
    const chapters = chaptersOf(
      '林晚，人称阿晚。',
      '无关的一。',
      '无关的二。',
      '无关的三。',
      '无关的四。',
      '阿晚上了船。',
    )
    const gapFill = (name: string) =>
      start({
        chapters,
        goals: ['characters'],
        configuration: { assetExtractionMode: 'gap-fill', assetType: 'characters', targetedAsset: { name } },
      })
    await expect(gapFill('苏然')).rejects.toThrow('正文未找到该名称或线索；请补充别名、限定章节，或选择全文定向查漏')

    // 阿晚 stands in the chapter that was read, so it may lead on to chapter 6. 无关 does not stand
    // there but occurs in chapters 2 to 5, so following it would pull in text that the check below
    // forbids.
    cloud.queueReply(READING, firstChapter([person('林晚', ['阿晚', '无关'])]))
    const job = await gapFill('林晚')
    expect((await job.atRest()).status).toBe('awaiting_review')
    expect((await job.units()).map(({ title }) => title)).toContain('别名补查 · 第6章')
    expect(requests(READING).filter(({ prompt }) => prompt.includes('无关的二'))).toEqual([])
    // A search for one asset does not read a chapter for everything in it, so it must leave no
    // record that a later job could take for a full reading.
    expect((await ask({ operation: 'source', ...job.access })).assetExtractionRecords).toEqual([])
  })

  it('is not made for a model whose window is too small', async () => {
    const { start, cloud, ask } = await startTestLongText()
    // A window of 40,000 less 32,000 for output leaves 8,000 for everything sent. The start must
    // fail before a job is stored, which the empty list confirms.
    Object.assign(cloud.models.llm[0]!.writing!, { contextWindow: 40_000, maxTokens: 32_000 })
    await expect(start({ chapters: TWO })).rejects.toThrow('模型窗口不足以容纳业务提示词、工具回执及完整输出')
    expect((await ask({ operation: 'list', projectId: 'p1' })).items).toEqual([])
  })

  it('goes on with the smaller model that answers on its line by now', async () => {
    const { start, cloud, requests } = await startTestLongText()
    cloud.fault({ taskType: READING, stall: 'body' })
    const job = await start({ chapters: TWO })
    await cloud.waitForRequest(isReading)
    await job.pause()
    Object.assign(cloud.models.llm[0]!.writing!, { contextWindow: 64_000, maxTokens: 8000 })
    expect((await job.resume(true)).status).toBe('awaiting_review')
    // The first request carries the 48,000 that ASSET_METHOD allows. The second carries the 8,000
    // that the catalogue names by then, since a resume lowers the frozen limits.
    expect(requests(READING).map(({ text }) => /tokens":(\d+)/.exec(text)?.[1])).toEqual(['48000', '8000'])
  })

  it('pauses at a change of team and is hidden from the other team', async () => {
    const { start, cloud, ask, channels } = await startTestLongText()
    const changeTo = (activeTeamId: string) =>
      channels.invoke('setDuskmereScope', { activeOrganizationId: 'org-local', activeTeamId })
    cloud.fault({ taskType: READING, stall: 'body' })
    const job = await start({ chapters: TWO })
    await cloud.waitForRequest(isReading)
    await changeTo('team-drama')
    // The list leaves out a job that the scope may not open, while a direct call such as the
    // resume below is rejected.
    expect((await ask({ operation: 'list', projectId: 'p1' })).items).toEqual([])
    await expect(job.resume(true)).rejects.toThrow()

    await changeTo('team-novel')
    const { items } = await ask({ operation: 'events', ...job.access, limit: 200 })
    // The change of team itself must have paused the job, as the test never calls pause.
    expect(items.at(-1)?.kind).toBe('job.paused')
    expect((await job.resume(true)).status).toBe('awaiting_review')
  })
})

import { utf8Bytes } from '@shared/long-text-decomposition/encoding'
import type { LongTextUnitSpec } from '@shared/long-text-decomposition/records'
import { OUTPUT_BUDGET_EXHAUSTED } from '@shared/long-text-decomposition/vocabulary'
import { expect, it } from 'vitest'
import { ASSET_JOB, fenceOf, nextLogin, openTestStore, PLAIN_JOB, scope, sourceOf } from './testing'

const ONE_CHAPTER = { ...PLAIN_JOB, source: sourceOf('林晚推开门。') }
const exhausted = { message: '输出用尽', code: OUTPUT_BUDGET_EXHAUSTED }
const topic = (id: string, ...dependsOn: string[]): LongTextUnitSpec => ({
  id,
  kind: 'characters',
  title: id,
  dependsOn,
})

it('takes a job from its claims to the review, with one receipt for each result that is taken over', () => {
  const { store, start, save } = openTestStore()
  const { access, scoped, claim, units } = start({ ...ONE_CHAPTER, goals: ['full-book', 'characters'] })
  store.addUnits({ ...access, units: [topic('t', units()[0]?.id ?? '')], phase: 'integration' })
  const reading = fenceOf(claim())
  expect(claim()).toBeNull()
  store.recordAttemptUsage({ ...reading, usage: { inputTokens: 5, currency: 'CNY' } })
  save(reading, { card: 1 })
  expect(() => store.finish(access)).toThrow('不能宣称完成')

  const integration = fenceOf(claim())
  expect(store.getUnitInput(integration).results).toMatchObject([{ data: { card: 1 } }])
  const { id: resultId, publicationId } = save(integration)
  store.recordAttemptUsage({ ...integration, usage: { inputTokens: 7, cost: 0.5, currency: 'USD' } })
  expect(store.finish(access)).toMatchObject({ status: 'awaiting_review', phase: 'review', counts: { saved: 2 } })
  expect(store.getSummary(access).usage).toEqual({ inputTokens: 12, cost: 0.5, currency: 'mixed' })
  expect(store.listResults({ ...access, limit: 1 })).toMatchObject({ items: [{ kind: 'reading' }], hasMore: true })

  const review = { ...scoped, scope: nextLogin, assetType: 'characters', resultId } as const
  expect(() => store.acknowledgeReview({ ...review, assetType: 'props' })).toThrow('不匹配')
  const acknowledged = store.acknowledgeReview(review)
  expect(acknowledged.configuration.reviewAcknowledged).toEqual({ characters: resultId })
  expect(store.acknowledgeReview(review)).toEqual(acknowledged)

  const publication = { ...access, resultId, publicationId, target: 'reference:w', targetRevision: 'r1' }
  expect(store.recordPublication(publication)).toEqual(store.recordPublication(publication))
  expect(() => store.recordPublication({ ...publication, targetRevision: 'r2' })).toThrow('发布回执冲突')
  const events = store.listEvents({ ...access, afterSequence: acknowledged.lastSequence - 1 })
  expect(events.items.map(({ kind }) => kind)).toEqual(['review.acknowledged', 'result.published'])
})

it.each([
  [[topic('a', 'a')], '依赖不存在或自循环'],
  [[topic('a', 'b'), topic('b', 'c'), topic('c', 'a')], '工作单元依赖成环'],
  [[topic('a'), { ...topic('old'), title: '改名' }], '同一单元 ID 的输入不能变化'],
  [[{ ...topic('a'), chunkIds: ['chunk_x'] }], '来源片段不属于该任务'],
])('adds no unit of a list with a bad one: %#', (added, message) => {
  const { store, start } = openTestStore()
  const { access } = start()
  const { counts } = store.addUnits({ ...access, units: [topic('old')] })
  expect(() => store.addUnits({ ...access, units: added })).toThrow(message)
  expect(store.addUnits({ ...access, units: [{ ...topic('old'), priority: 9 }] }).counts).toEqual(counts)
})

it('lets the last unit of a very long book depend on all others', () => {
  const { store, start } = openTestStore()
  const { access } = start()
  const all = Array.from({ length: 600 }, (_, at) => topic(String(at).padEnd(500, '-')))
  const last = topic('last', ...all.map(({ id }) => id))
  expect(store.addUnits({ ...access, units: [last, ...all] }).counts.total).toBe(603)
})

it('keeps the registry of a book of a thousand chapters', () => {
  const { start, save } = openTestStore()
  const { claim, statuses } = start(ONE_CHAPTER)
  save(fenceOf(claim()), { mentions: Array(20_000).fill('-'.repeat(500)) })
  expect(statuses()).toEqual(['done'])
})

it('repeats a failed unit with its feedback until the limit', () => {
  const { store, start } = openTestStore()
  const { access, scoped, claim, units, statuses } = start(ONE_CHAPTER)
  const failure = { message: '错'.repeat(5000), retryable: true }
  const first = fenceOf(claim())
  const diagnostic = { phase: 'schema', code: 'BAD', message: '缺字段', data: '字'.repeat(1_000_000) } as const
  store.failAttempt({ ...first, ...failure, diagnostic })
  store.failAttempt({ ...fenceOf(claim()), ...failure, message: ' ' })
  const third = claim()
  expect(third?.retryFeedback).toEqual({ phase: 'schema', code: 'BAD', message: '缺字段', details: [] })
  store.failAttempt({ ...fenceOf(third), ...failure, code: 'LAST' })
  store.block({ ...access, error: failure.message })
  store.resume(scoped)

  expect(units()).toMatchObject([{ attemptCount: 3, errorCode: 'LAST' }])
  expect(statuses()).toEqual(['failed'])
  store.retryUnit({ ...scoped, unitId: first.unitId })
  store.failAttempt({ ...fenceOf(claim()), ...failure })
  expect(statuses()).toEqual(['failed'])
  const stored = store.getAttemptDiagnostic(first)
  expect(stored).toMatchObject({ truncated: true, storedBytes: utf8Bytes(JSON.stringify(stored)) })
  expect(store.listAttempts(first).items.map(({ hasDiagnostic }) => hasDiagnostic)).toEqual([
    true,
    undefined,
    undefined,
    undefined,
  ])
})

it('sends a request of unknown fate again only with consent, and counts no pause as an attempt', () => {
  const { store, start, send } = openTestStore()
  const { access, scoped, claim, units } = start(ONE_CHAPTER)
  for (let round = 0; round < 4; round++) {
    const fence = fenceOf(claim())
    send(fence)
    store.pause(access)
    expect(() => store.resume(scoped)).toThrow('正在安全暂停')
    store.finishPause(access)
    store.resume(scoped)
    expect(() => store.stageResult({ ...fence, data: {} })).toThrow('过期或已撤销的尝试不能提交')
    expect(claim()).toBeNull()
    expect(() => store.retryUnit({ ...fence, scope })).toThrow('可能重复费用')
    if (round % 2) store.resume({ ...scoped, retryUnknown: true })
    else store.retryUnit({ ...fence, scope: nextLogin, allowUnknownRetry: true })
  }
  expect(units()).toMatchObject([{ status: 'pending', attemptCount: 0 }])
  expect(claim()?.attempt.number).toBe(5)
})

it('claims nothing more once the cloud has turned a request away, until the job is resumed', () => {
  const { store, start, send } = openTestStore()
  const { access, scoped, claim, statuses } = start()
  store.failAttempt({ ...fenceOf(claim()), message: '余额不足', interrupted: true })
  expect(claim()).toBeNull()
  store.resume(scoped)

  const again = claim()
  expect(again?.unit.attemptCount).toBe(1)
  send(fenceOf(again))
  store.setAttemptState({ ...fenceOf(again), state: 'running', requestSentAt: null })
  store.recover(access)
  expect(statuses()).toEqual(['interrupted', 'pending'])
})

it('keeps a staged result through a pause and a crash, but not through a cancel', () => {
  const { store, start, send } = openTestStore()
  function staged() {
    const job = start({ ...ONE_CHAPTER, configuration: { reuseReadingResults: false } })
    const fence = fenceOf(job.claim())
    send(fence)
    expect(store.stageResult({ ...fence, data: 1 })).toEqual(store.stageResult({ ...fence, data: 1 }))
    expect(() => store.stageResult({ ...fence, data: 2 })).toThrow('同一尝试不能暂存不同结果')
    expect(() => store.failAttempt({ ...fence, message: '坏' })).toThrow('只允许重试提交')
    return fence
  }
  const paused = staged()
  store.pause(paused)
  expect(() => store.finishPause(paused)).toThrow('仍有暂存成果待提交')
  expect(store.retryCommit(paused)).toEqual(store.commitResult(paused))
  expect(store.finishPause(paused).status).toBe('paused')

  expect(store.recover(staged())).toMatchObject({ status: 'paused', generation: 2, counts: { saved: 1 } })

  const cancelled = staged()
  expect(store.cancel(cancelled).counts.cancelled).toBe(1)
  expect(() => store.retryCommit(cancelled)).toThrow('已取消任务不能提交暂存结果')
})

it('keeps a job within its project and account, and binds it to a new login only when it has stopped', () => {
  const { store, start } = openTestStore()
  const { access, scoped, claim } = start()
  const later = { ...access, scope: nextLogin }
  expect(() => store.getSummary({ ...access, projectId: 'p2' })).toThrow('任务不存在')
  expect(() => store.authorize({ ...access, scope: { ...scope, teamId: '' }, readOnly: true })).toThrow(
    '请回到原作用域查看',
  )
  expect(store.authorize({ ...later, readOnly: true }).id).toBe(access.jobId)
  expect(() => store.resume(later)).toThrow('新会话必须先安全暂停旧任务')
  store.recover(scoped)
  store.resume(later)
  expect(claim).toThrow('登录会话已变化')
  expect(store.claim(later)).not.toBeNull()
})

it('halves a reading unit whose output ran out, down to a thousand characters', () => {
  const { store, start } = openTestStore()
  const text = `${'甲'.repeat(699)}\n${'乙'.repeat(1000)}`
  const { access, scoped, claim, units } = start({ ...PLAIN_JOB, source: sourceOf(text) })
  function exhaust() {
    const fence = fenceOf(claim())
    store.failAttempt({ ...fence, ...exhausted })
    store.resume(scoped)
    return () => store.retryUnit({ ...fence, scope })
  }
  store.addUnits({ ...access, units: [topic('t', units()[0]?.id ?? '')] })
  exhaust()()
  expect(exhaust()).toThrow('已是单片')
  exhaust()()

  const reading = units().filter(({ kind, status }) => kind === 'reading' && status !== 'superseded')
  expect(reading.map(({ title }) => title)).toEqual(
    ['1–700', '701–1200', '1201–1700'].map((at) => `拆分共读 · 第1章 · 第1章（${at}）`),
  )
  expect(reading.map(({ id }) => store.getUnitInput({ ...access, unitId: id }).chunks[0]?.text).join('')).toBe(text)
  expect(store.getUnit({ ...access, unitId: 't' }).dependsOn).toEqual(reading.map(({ id }) => id))
})

it.each([false, true])('plans a topic anew only when nothing was sent (sent: %s)', (isSent) => {
  const { store, start, send } = openTestStore()
  const { access, claim } = start()
  store.addUnits({ ...access, units: [{ ...topic('t'), priority: -1 }, topic('after', 't')] })
  const fence = fenceOf(claim())
  if (isSent) send(fence)
  store.failAttempt({ ...fence, message: '资料包超过模型上下文预算' })
  store.block({ ...access, error: '失败' })
  const replace = () => store.replaceUnsentIntegration({ ...fence, units: [topic('t2')], replacementUnitId: 't2' })
  if (isSent) expect(replace).toThrow('只能替换未发送请求的本地失败专题')
  else expect(replace()).toEqual(replace())
  expect(store.getUnit({ ...access, unitId: 'after' }).dependsOn).toEqual([isSent ? 't' : 't2'])
})

function startAssetJob() {
  const test = openTestStore()
  const job = test.start(ASSET_JOB)
  expect(job.claim()).toBeNull()
  test.store.prepareDispatch(job.access)
  function coordinate() {
    const claim = job.claim()
    const fence = fenceOf(claim)
    const dispatch = (childId: string) => fenceOf(test.store.claimDispatchedUnit({ ...fence, childId }))
    return { fence, dispatch, title: claim?.unit.title, assigned: claim?.unit.input?.assignments?.map(({ id }) => id) }
  }
  return { ...test, ...job, coordinate }
}

const [FIRST, SECOND] = ['reading:chunk:1', 'reading:chunk:2']

it('lets a coordinator go on with its other children while one is of unknown fate, and with that one later', () => {
  const { store, access, scoped, claim, coordinate, send, save } = startAssetJob()
  const run = coordinate()
  expect(run).toMatchObject({ title: '通读主控 · 2项', assigned: [FIRST, SECOND] })
  send(run.fence)
  send(run.dispatch(FIRST))
  store.recover(access)

  for (let round = 0; round < 4; round++) {
    store.resume(scoped)
    const { fence, assigned, dispatch } = coordinate()
    expect(assigned).toEqual([SECOND])
    expect(() => dispatch(FIRST)).toThrow('未知请求必须先人工核实')
    if (round === 3) save(dispatch(SECOND))
    expect(() => save(fence)).toThrow('还有步骤没有完成')
    store.failAttempt({ ...fence, message: '未完成', retryable: true })
  }
  store.resume(scoped)
  expect(claim()).toBeNull()

  store.resume({ ...scoped, retryUnknown: true })
  const last = coordinate()
  save(last.dispatch(FIRST))
  expect(store.claimDispatchedUnit({ ...last.fence, childId: SECOND })).toBeNull()
  expect(save(last.fence).kind).toBe('coordinator')
})

it('commits at a resume what a child had staged when its commit failed, and lets the coordinator end', () => {
  const { store, access, scoped, coordinate, save } = startAssetJob()
  const { fence, dispatch } = coordinate()
  save(dispatch(SECOND))
  store.stageResult({ ...dispatch(FIRST), data: 1 })
  store.failAttempt({ ...fence, message: '磁盘已满', retryable: true })
  store.block({ ...access, error: '失败' })
  store.resume(scoped)
  const last = coordinate()
  expect(last.assigned).toEqual([])
  expect(save(last.fence).kind).toBe('coordinator')
})

it('asks nothing about a lost reply whose chapters are all saved', () => {
  const { store, access, scoped, coordinate, send } = startAssetJob()
  const { dispatch } = coordinate()
  const lost = { message: '连接中断', submissionUnknown: true }
  const blocks = [FIRST, SECOND].map((id) => {
    const block = dispatch(id)
    send(block)
    for (const { id: checkpointId } of store.listUnits({ ...access, managedBy: id }).items)
      store.saveReadingCheckpoint({ ...block, checkpointId, data: 1 })
    return block
  })
  store.failAttempt({ ...blocks[0]!, ...lost })
  store.pause(access)
  store.finishPause(access)
  expect(blocks.map((block) => store.getUnit(block).status)).toEqual(['pending', 'interrupted'])
  store.resume(scoped)
  expect(coordinate().assigned).toEqual([FIRST, SECOND])
})

it("keeps a block's saved chapters and parts when its output runs out, and has it hand in less", () => {
  const { store, access, coordinate } = startAssetJob()
  const { dispatch } = coordinate()
  const block = dispatch(FIRST)
  const chaptersOf = (managedBy: string) => store.listUnits({ ...access, managedBy }).items.map(({ id }) => id)
  const [one = '', two = '', foreign = ''] = [...chaptersOf(FIRST), ...chaptersOf(SECOND)]
  const saveChapter = (checkpointId: string, data: number) =>
    store.saveReadingCheckpoint({ ...block, checkpointId, data })
  const stagePart = (n: number) => store.stageReadingPart({ ...block, checkpointId: two, partId: 'a', data: { n } })
  expect(saveChapter(one, 1)).toEqual(saveChapter(one, 1))
  expect(() => saveChapter(one, 2)).toThrow('已保存章节不能被另一份提交覆盖')
  expect(() => saveChapter(foreign, 1)).toThrow('不属于当前授权阅读块')
  expect(stagePart(1)).toEqual(stagePart(1))
  expect(() => stagePart(2)).toThrow('已暂存分段不可覆盖')

  store.failAttempt({ ...block, ...exhausted })
  store.retryUnit({ ...block, scope })
  expect(store.getUnit(block).input).toMatchObject({ chaptersPerSubmission: 1, maxAssetsPerPart: 6 })
  expect(store.getUnit({ ...access, unitId: one }).status).toBe('done')
  expect(store.getReadingParts({ ...dispatch(FIRST), checkpointId: two })).toEqual([{ n: 1, stagedPartId: 'a' }])
})

import { storedMark } from '@shared/chapters/source-mark'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { createStoryboardStaticReport } from '@shared/storyboard/static-report'
import type { StoryboardSoftCheckIssue, StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, onTestFinished, test, vi } from 'vitest'
import { reportFacts, reportHeading } from './report/report-texts'
import { repairSingleStoryboardIssue, repairStoryboardSegmentOutput } from './soft-check-repairs'
import { buildSoftCheckRequest } from './soft-check-request'
import { resolveSoftCheckTimeLimit, runStoryboardSoftCheck, type SoftCheckInput } from './soft-check-runner'

const options = normalizeStoryboardOptions({
  scriptSplitStoryboardDuration: '15',
  scriptSplitStoryboardShotPacing: 'acting-long-take',
  scriptSplitStoryboardSegmentCount: 2,
})
const segment = (video: number, action: string) => `## 视频编号 0${video}
场景：阳台
### 镜头01（0–7秒｜近景）
- 0–7秒｜${action}
### 镜头02（7–15秒｜全景）
- 7–15秒｜两人并肩而立，谁也没有说话。`
const output = `${segment(1, '林晚推门而入，放下雨伞。')}\n\n${segment(2, '苏然放下茶杯，缓缓起身。')}\n\n## 自检\n- 无误`
const source = '林晚推门而入。'
const texts = { source, output, options, modelKey: 'line::asked' }

const finding = (id: string, shotIds: string[], outputQuote = '放下雨伞'): StoryboardSoftCheckIssue => ({
  id,
  origin: 'model',
  category: 'continuity',
  shotIds,
  outputQuote,
  message: `${id}不连贯`,
  suggestion: '',
  confidence: 'medium',
})

function link(generate: SoftCheckInput['generate']) {
  const saved: StoryboardSoftCheckReport[] = []
  const state = { isCanceled: false, isCurrent: true }
  const input = {
    ...texts,
    canceled: () => state.isCanceled,
    isCurrent: () => state.isCurrent,
    abort: vi.fn(),
    generate,
    save: async (_text: string, report: StoryboardSoftCheckReport) => void saved.push(report),
  }
  return { input, saved, state }
}

test('a review that never answers is stopped at its limit, and the report says why it is unfinished', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { input, saved } = link(() => new Promise(() => {}))
  const outcome = runStoryboardSoftCheck(input).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(600_000)
  const reason = '软校验单次请求超过 600 秒，已停止请求并保留分镜；复核未完成。'
  expect(await outcome).toBe(reason)
  expect(input.abort).toHaveBeenCalledWith(new Error(reason))
  expect(saved).toMatchObject([{ status: 'running' }, { status: 'incomplete', error: reason, elapsedMs: 600_000 }])
})

test('the last request of a run gets only what is left of its time', () => {
  expect(resolveSoftCheckTimeLimit(300_001)).toMatchObject({
    timeLimitMs: 599_999,
    timeoutText: expect.stringContaining('整轮等待上限'),
  })
  expect(() => resolveSoftCheckTimeLimit(900_000)).toThrow('未继续请求')
})

test('a stopped review is told apart from a failed one, and a text over capacity is never sent', async () => {
  const { input, saved, state } = link(async () => {
    state.isCanceled = true
    throw new Error('后台软校验已取消。')
  })
  await expect(runStoryboardSoftCheck(input)).rejects.toThrow('已取消')
  expect(saved.at(-1)).toMatchObject({ status: 'canceled', error: '后台软校验已取消。' })

  const generate = vi.fn()
  const { report } = await runStoryboardSoftCheck({ ...link(generate).input, output: output.padEnd(100_001, '长') })
  expect(report).toMatchObject({
    status: 'unavailable',
    issues: [],
    error: expect.stringContaining('超过软校验单次容量'),
  })
  expect(generate).not.toHaveBeenCalled()
})

test('what a paid review has found outlasts the next one until that is read, as far as it still stands there', async () => {
  const issues = [finding('一', ['01-01']), finding('二', ['02-01'], '已经删去的话')]
  const checks = [{ id: 'source', status: 'checked', summary: '已核对' } as const]
  const previous = { ...createStoryboardStaticReport(texts), status: 'completed' as const, issues, checks }
  const stopped = link(async () => {
    stopped.state.isCanceled = true
    throw new Error('后台软校验已取消。')
  })
  await expect(runStoryboardSoftCheck(stopped.input, previous)).rejects.toThrow('已取消')
  const kept = { issues: issues.slice(0, 1), checks }
  expect(stopped.saved).toMatchObject([kept, { ...kept, status: 'canceled', error: '后台软校验已取消。' }])

  const read = link(async () => ({ output: JSON.stringify({ checks: [], issues: [] }) }))
  expect((await runStoryboardSoftCheck(read.input, previous)).report.issues).toEqual([])
})

test('a segment made anew that breaks a rule is offered, and used only if its author wants it', async () => {
  const report = { ...createStoryboardStaticReport(texts), status: 'completed' as const }
  const late = segment(2, '苏然坐下。').replaceAll('15秒', '16秒')
  const { input, saved } = link(async () => ({ output: late }))
  const repair = (isWanted: boolean) => {
    const askToUse = vi.fn(async () => isWanted)
    const done = repairStoryboardSegmentOutput({ ...input, report, videoNumber: 2, askToUse })
    return { askToUse, done }
  }
  const declined = repair(false)
  await expect(declined.done).rejects.toThrow('未通过结构检查')
  expect(declined.askToUse).toHaveBeenCalledWith(expect.stringContaining('16秒'), late)
  expect(saved).toEqual([])
  expect((await repair(true).done).output).toContain(late)
})

test('a segment in which the new script changes nothing is paid for once', async () => {
  const issues = [finding('script-change-02', ['02'])]
  const report = { ...createStoryboardStaticReport(texts), status: 'completed' as const, issues }
  const { input } = link(async () => ({ output: output.slice(output.indexOf('## 视频编号 02')) }))
  const repair = { ...input, report, videoNumber: 2 }
  await expect(repairStoryboardSegmentOutput(repair)).rejects.toThrow('未产生有效的段级修正')
  const kept = await repairStoryboardSegmentOutput({ ...repair, askToUse: async () => true })
  expect(kept.output).toBe(output)
  expect(kept.report.issues).toMatchObject([{ shotIds: ['02'], message: expect.stringContaining('和原稿一样') }])
})

test.each([
  ['苏然：“坐。”', []],
  ['苏然：坐。', []],
  ['苏然坐下。', ['重修后还缺正文里的这一句：苏然：坐。']],
])('a segment made anew lacks a new speech only if it stands nowhere: %s', async (told, missed) => {
  const issues = [{ ...finding('script-change-02', ['02']), sourceQuote: '苏然：坐。' }]
  const report = { ...createStoryboardStaticReport(texts), status: 'completed' as const, issues }
  const { input } = link(async () => ({ output: segment(2, told) }))
  const { report: after } = await repairStoryboardSegmentOutput({ ...input, report, videoNumber: 2 })
  expect(after.issues.map(({ message }) => message)).toEqual(missed)
})

test('repairs keep the first text and the first findings, and replace only what they have mended', async () => {
  const issues = [finding('一', ['01-01']), finding('二', ['02-01'], '放下茶杯'), finding('全文', [])]
  const checks = [{ id: 'source', status: 'checked', summary: '已核对' }] as const
  const report = {
    ...createStoryboardStaticReport(texts),
    status: 'completed' as const,
    checks: [...checks],
    issues,
    initialIssues: issues,
  }
  const edit = { oldText: '放下雨伞', newText: '把雨伞靠在墙边', issueIds: ['一'] }
  const patching = link(async () => ({ output: JSON.stringify({ edits: [edit] }), runId: '甲', modelKey: 'line::b' }))
  await expect(
    repairSingleStoryboardIssue({ ...patching.input, report, issue: { ...issues[0]!, message: '旧的说法' } }),
  ).rejects.toThrow('该问题已变化')
  const patched = await repairSingleStoryboardIssue({ ...patching.input, report, issue: issues[0]! })
  expect(patched.output).toBe(output.replace('放下雨伞', '把雨伞靠在墙边'))
  expect(patched.report).toMatchObject({ status: 'completed', originalOutput: output, reviewerRunIds: ['甲'] })
  expect(patched.report.issues).toEqual(issues.slice(1))

  const rewriting = link(async () => ({ output: `好的：\n${segment(2, '苏然摔碎茶杯，猛地起身。')}\n` }))
  const second = { ...rewriting.input, output: patched.output, report: patched.report, videoNumber: 2 }
  const rewritten = await repairStoryboardSegmentOutput(second)
  expect(rewritten.output).toBe(patched.output.replace('放下茶杯，缓缓起身', '摔碎茶杯，猛地起身'))
  expect(rewritten.report).toMatchObject({
    status: 'incomplete',
    checks: [{ id: 'source', status: 'uncertain' }],
    issues: [issues[2]],
    initialIssues: issues,
    originalOutput: output,
    modelKey: 'line::b',
    reviewerRoutes: [{ modelKey: 'line::b' }, { modelKey: 'line::asked' }],
  })

  const late = link(async () => {
    late.state.isCurrent = false
    return { output: segment(2, '苏然坐下。') }
  })
  await expect(repairStoryboardSegmentOutput({ ...second, ...late.input, output: patched.output })).rejects.toThrow(
    '未覆盖当前编辑',
  )
  expect(late.saved).toEqual([])
})

test('the panel tells an unfinished check before an outdated one, and whole seconds', () => {
  const report: StoryboardSoftCheckReport = {
    ...createStoryboardStaticReport(texts),
    status: 'completed',
    checkedAt: '昨天',
    elapsedMs: 1001,
    reviewerRoutes: [{ phase: 'review', modelKey: 'a::b::gpt', modelProtocol: 'chat-completions' }],
  }
  const fresh = { stale: false, running: false }
  const stale = { ...fresh, stale: true }
  expect([
    reportHeading(undefined, stale),
    reportHeading(report, stale),
    reportHeading({ ...report, status: 'incomplete' }, stale),
    reportHeading({ ...report, status: 'running' }, fresh),
    reportHeading({ ...report, issues: [finding('一', [])] }, fresh),
  ]).toEqual([
    '尚无软校验记录 · 待人工检查',
    '软校验已过期 · 待重新核对',
    '软校验未完成 · 已保留分镜',
    '软校验尚未完成 · 已保留分镜',
    '软校验发现 1 项提示 · 待人工核对',
  ])
  expect(reportFacts(report, false, { requestMs: 1, totalMs: 1 })).toEqual([
    '复核模型：gpt · 审稿兼容通道',
    '本轮耗时：2 秒',
  ])
})

test.each([
  ['a later check', {}, '', '结尾改成雨夜'],
  ['a segment made anew', { segmentVideo: 1 }, '再慢一点', '本段重修要求：再慢一点\n\n整份分镜的要求：结尾改成雨夜'],
])('%s still knows what the author had asked for', (_, more, instruction, told) => {
  const document = { ...aParallelDocument({ storyboardUserPrompt: '结尾改成雨夜' }), storyboardOptions: options }
  const base = {
    document,
    projectId: 'p1',
    source,
    formalSourceHash: storedMark(''),
    modelKey: 'm',
    skill: { id: 's' },
  }
  const question = { phase: 'repair' as const, text: output, issues: [], timeLimitMs: 1000 }
  const start = { ...base, context: { scriptSplitUserPrompt: instruction }, ...more }
  const { context } = buildSoftCheckRequest(start, document, question)
  expect(context.scriptSplitUserPrompt).toBe(told)
  expect(context.scriptSplitSegmentRepairTarget?.userInstruction ?? '').toBe(instruction)
})

import { describe, expect, it } from 'vitest'
import { STORYBOARD_MODULE_IDS } from './catalog'
import { buildCompletedSegmentsDigest, extractPreviousSegmentContinuityTail } from './continuity'
import { normalizeStoryboardCreativeConfig } from './creative-config'
import { normalizeStoryboardFocusedBatchScope } from './focused-batches'
import { buildAuthorizedModuleCatalogForPlan } from './focused-catalog'
import {
  assembleFocusedStoryboardDocument,
  buildFocusedBatchCheckpointMarkdown,
  extractStoryboardSegmentBatchOutput,
} from './focused-documents'
import { extractPlanJsonCandidate, parseStoryboardFocusedPlan, shouldUseFocusedTwoStageRouting } from './focused-plan'
import { normalizeStoryboardOptions } from './options'
import { extractScreenplayDialogue } from './screenplay-dialogue'
import { isStoryboardSegmentRepairTask, resolveStoryboardFocusedPhase } from './split-profiles'
import type { StoryboardOptions } from './types'
import { isIncompleteScriptSplitDocument } from './unfinished'

const allowing = (modules: readonly string[], more: Partial<StoryboardOptions> = {}): StoryboardOptions => ({
  ...normalizeStoryboardOptions({}),
  creative: normalizeStoryboardCreativeConfig({ modules }),
  focusedRoutingEnabled: true,
  ...more,
})
const all = allowing(STORYBOARD_MODULE_IDS, { wuxiEnabled: true })

const numbered = (segments: object[]) => segments.map((segment, index) => ({ video: index + 1, ...segment }))
const planOf = (segments: object[], more = {}) =>
  `## 导演规划\n<!-- VQ_STORYBOARD_PLAN_JSON ${JSON.stringify({ segments: numbered(segments), ...more })} -->`
const using = (...modules: string[]) => ({ modules })

describe('the focused plan', () => {
  it.each([
    [allowing([], { shotPacing: 'acting-long-take', focusedRoutingEnabled: false }), 'acting-long-take'],
    [{ ...all, focusedRoutingEnabled: undefined }, 'disabled'],
    [allowing([], { segmentCount: 'unlimited' }), 'unlimited-beat-dialogue-planning'],
    [allowing(['flashback']), 'simple-single-shot-fast-path'],
    [allowing([], { wuxiEnabled: true }), 'multi-module-or-wuxi'],
  ])('is chosen by the options (%#)', (options, reason) => {
    expect(shouldUseFocusedTwoStageRouting(options).reason).toBe(reason)
  })

  it('is taken from its comment, else from the last fence that lists segments', () => {
    const fences = '甲```json\n{"segments":1}```乙```JSON {"segments" :2}```丙```json {}```'
    expect(extractPlanJsonCandidate(fences).jsonText).toBe('{"segments" :2}')
    const output = `<!--vq_storyboard_plan_json\n\`\`\`json\n{"segments":[{"video":"01",},]}\n\`\`\`\n-->${fences}`
    expect(parseStoryboardFocusedPlan(output, all)).toMatchObject({
      planMarkdown: fences,
      segments: [{ title: '段落01' }],
    })
  })

  it('knows a module by its label, and copied from the catalogue', () => {
    const { segments } = parseStoryboardFocusedPlan(planOf([using('读心与心声', '`flashback`（回忆闪回）')]), all)
    expect(segments).toMatchObject([{ modules: ['flashback', 'mind-read'] }])
  })

  it.each<[object[], StoryboardOptions, string]>([
    [[using('screen-text'), using('voice-call'), {}], all, '1,2 3'],
    [[using('action-montage'), using('flashback'), using('mind-read')], all, '1 2,3'],
    [[using('flashback', 'mind-read'), using('identity-reveal'), { useWuxi: true }, {}], all, '1 2 3 4'],
    [[using('action-montage', 'emotion-impact'), { useWuxi: true }], allowing([]), '1,2'],
    [[{}, {}], { ...all, shotPacing: 'acting-long-take' }, '1 2'],
  ])('is grouped into batches that the host accepts (%#)', (segments, options, grouped) => {
    const { batches } = parseStoryboardFocusedPlan(planOf(segments), options)
    expect(batches.map(({ videoNumbers }) => videoNumbers.join()).join(' ')).toBe(grouped)
    for (const batch of batches) {
      expect(normalizeStoryboardFocusedBatchScope(batch, options)).toEqual({ ...batch, isHeavySolo: undefined })
    }
  })

  it.each([
    ['只有规划', all, '缺少逐段模块路由清单'],
    ['<!-- VQ_STORYBOARD_PLAN_JSON {"segments":[ -->', all, '不是合法的 JSON'],
    [planOf([]), all, '至少包含一个视频段'],
    [planOf([{}, { video: 3 }]), all, '连续递增'],
    [planOf([{}]), allowing([], { duration: '45' }), '恰好包含 5 个'],
    [planOf([{ dialogueIds: ['D02'] }], { dialogueLedger: [{ text: '好' }] }), all, '没有的编号：D02'],
    [planOf(Array(65).fill({ useWuxi: true })), all, '超过单集上限'],
  ])('is refused with feedback (%#)', (output, options, message) => {
    expect(() => parseStoryboardFocusedPlan(output, options)).toThrow(message)
  })

  it.each([
    ['verbatim', '你来了', ['台词 乙“嗯” 未分配到任何视频段，请在成稿后核对是否遗漏。']],
    ['adapted', '来啦', undefined],
  ] as const)('treats the words of a screenplay as %s', (dialogueMode, text, warnings) => {
    const output = planOf([{ dialogueIds: ['d1'], estimatedDialogueChars: 99 }], { dialogueLedger: [{ text: '来啦' }] })
    const plan = parseStoryboardFocusedPlan(output, allowing([], { sourceMode: 'screenplay', dialogueMode }), {
      expectedDialogues: extractScreenplayDialogue('甲：你来了\n乙：嗯'),
    })
    expect(plan.batches[0]).toMatchObject({
      dialogueLedger: [{ text }],
      segments: [{ estimatedDialogueChars: text.length }],
    })
    expect(plan.bucketingWarnings).toEqual(warnings)
  })

  it.each([
    '```\n{"segments":[{"video":"视频01","modules":["回忆闪回"],"dialogueIds":"D01-D02"}]}\n```',
    'VQ_STORYBOARD_PLAN_JSON\n{"segments":[{"video":1,"modules":{"id":"flashback"},"dialogueIds":[1,2]}]}',
  ])('is read as a hurried model writes it (%#)', (output) => {
    const { segments, planMarkdown } = parseStoryboardFocusedPlan(`## 规划\n${output}`, all)
    expect(segments).toMatchObject([{ modules: ['flashback'], dialogueIds: ['D01', 'D02'] }])
    expect(planMarkdown).toBe('## 规划')
  })

  it('loses no line that the ledger lists', () => {
    const dialogueLedger = ['一', '二', '三', '四'].map((text) => ({ speaker: '甲', text }))
    const read = (...segments: object[]) => parseStoryboardFocusedPlan(planOf(segments, { dialogueLedger }), all)
    const plan = read({ dialogueIds: ['D01', 'D03'] }, { dialogueIds: '无' })
    expect(plan.segments.map(({ dialogueIds }) => dialogueIds)).toEqual([['D01', 'D02', 'D03'], []])
    expect(plan.batches[0]?.dialogueLedger).toHaveLength(3)
    expect(plan.bucketingWarnings).toEqual([expect.stringContaining('甲“四”')])
    expect(read({}, {}).batches[0]).not.toHaveProperty('dialogueLedger')
  })

  it('is offered only what the options authorize', () => {
    const catalog = buildAuthorizedModuleCatalogForPlan(allowing(['pixel-game']))
    expect(catalog.match(/^- `.*?）/gm)).toEqual(['- `pixel-game`（像素游戏｜重专项·单段聚焦）'])
    expect(catalog).not.toContain('emotion-impact')
    expect(buildAuthorizedModuleCatalogForPlan(allowing([], { emotionImpactLevel: 'extreme' }))).toContain(
      '`emotion-impact`',
    )
  })
})

describe('a focused batch', () => {
  const scope = {
    batchIndex: 1,
    totalBatches: 2,
    videoNumbers: ['视频编号 01', '02'],
    modules: [],
    segments: numbered([{}, {}]),
  }
  const loading = (...ids: string[]) => ({ modules: ids, segments: numbered([using(...ids), {}]) })

  it.each<[object, string]>([
    [{ totalBatches: 65 }, '序号无效'],
    [{ batchIndex: 2 }, '最终批次标记'],
    [{ videoNumbers: [1, 2, 3] }, '范围无效'],
    [{ videoNumbers: [1, 3] }, '必须连续递增'],
    [{ segments: [] }, '缺少与视频编号对应'],
    [loading('emotion-impact'), '未授权模块：emotion-impact。'],
    [{ videoNumbers: [2, 3] }, '片段顺序'],
    [{ ...loading('flashback'), modules: [] }, '未加载的模块'],
    [{ useWuxi: true }, '武戏范围'],
    [{ modules: ['flashback'] }, '与逐段规划不一致'],
    [loading('action-montage'), '必须单段聚焦生成'],
    [loading('flashback', 'mind-read', 'identity-reveal'), '合批上限'],
    [{ dialogueLedger: [{ text: '好' }] }, '台词账本与片段编号不一致'],
  ])('is refused by the host for %j', (fault, message) => {
    expect(() => normalizeStoryboardFocusedBatchScope({ ...scope, ...fault }, all)).toThrow(message)
  })

  it('is told from a segment repair', () => {
    const request = (scriptSplitPhase: string, task = 'short-drama-script-split') => ({
      task,
      context: {
        scriptSplitExecutionProfile: 'storyboard-focused-batched-v1',
        scriptSplitPhase,
        scriptSplitSegmentRepairTarget: {},
      },
    })
    const requests = [
      request('storyboard-focused-batch'),
      request('storyboard-segment-repair'),
      request('storyboard-focused-plan', 'other'),
    ]
    expect(requests.map(resolveStoryboardFocusedPhase)).toEqual(['batch', undefined, undefined])
    expect(requests.map(isStoryboardSegmentRepairTask)).toEqual([false, true, false])
  })
})

describe('the document of a focused run', () => {
  const row = (shot: number) => `| ${shot} | 3秒 | 近景 | 推门 | 无 |`
  const block = (video: number) => `## 视频编号 0${video}\n场景：客厅\n${[1, 2, 3].map(row).join('\n')}\n←衔接至黑场`
  const selfCheck = '## 自检\n- [x] 无误'

  it('takes the expected segments of a reply, and the self-check of the last', () => {
    const reply = `好的\n${block(1)}\n${block(2)}\n${selfCheck}`
    expect(extractStoryboardSegmentBatchOutput(reply, [1, 2], true)).toMatchObject({
      videosMarkdown: `${block(1)}\n\n${block(2)}`,
      selfCheckMarkdown: selfCheck,
    })
    expect(extractStoryboardSegmentBatchOutput(reply, [1, 2], false).selfCheckMarkdown).toBe('')
    expect(extractStoryboardSegmentBatchOutput(reply, [1], false).videosMarkdown).toBe(block(1))
  })

  it.each([
    ['抱歉', '（期望视频 01、02）'],
    ['## 视频编号 01\n略', '视频编号 01 缺少有效镜头块'],
    [`${block(1)}\n${selfCheck}\n${block(2)}`, '期望 01、02，实际输出 01。'],
  ])('refuses any other reply (%#)', (reply, message) => {
    expect(() => extractStoryboardSegmentBatchOutput(reply, [1, 2], true)).toThrow(message)
  })

  it('is unfinished until it is assembled', () => {
    const checkpoint = buildFocusedBatchCheckpointMarkdown(planOf([{}]), [block(1)], 1, 2, '正在准备。')
    expect(checkpoint).toBe(`## 导演规划\n\n${block(1)}\n\n> ⚠️ 拆分生成中：自动分镜聚焦分段已完成 1/2 段，正在准备。`)
    const whole = assembleFocusedStoryboardDocument(planOf([{}]), [checkpoint, ' ', block(2)])
    expect(whole).toContain('## 自检\n\n- [x] 本稿共完成 2 个')
    expect([checkpoint, whole].map(isIncompleteScriptSplitDocument)).toEqual([true, false])
  })

  it('tells the next batch where to go on', () => {
    expect(buildCompletedSegmentsDigest([{ block: block(1) }, { block: '' }])).toBe(
      '## 视频编号 01 ｜ 场景：客厅 ｜ ←衔接至黑场',
    )
    expect(extractPreviousSegmentContinuityTail(block(1))).toBe(`场景：客厅\n${row(2)}\n${row(3)}\n←衔接至黑场`)
  })
})

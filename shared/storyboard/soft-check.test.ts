import { textFingerprint } from '@shared/text/fingerprint'
import { describe, expect, it } from 'vitest'
import { hashStoryboardCheckText, matchesStoryboardCheckHash } from './check-text'
import { extractNextSegmentContinuityHead } from './continuity'
import { normalizeStoryboardOptions } from './options'
import { resolveStoryboardSegmentRepairScope } from './repair-scope'
import { extractStoryboardSegments, replaceStoryboardVideoBlock } from './segment-blocks'
import { parseStoryboardSemanticCheck } from './semantic-check'
import { extractStoryboardShotDialogue, findBalancedQuotedSpans } from './shot-dialogue'
import { applyStoryboardSoftPatches } from './soft-patches'
import { collectStoryboardStaticIssues } from './static-check'
import { STORYBOARD_CHECK_DIMENSIONS, type StoryboardSegmentPlan, type StoryboardSoftCheckIssue } from './types'

const options = normalizeStoryboardOptions({
  scriptSplitStoryboardDuration: '15',
  scriptSplitStoryboardShotPacing: 'acting-long-take',
  scriptSplitStoryboardSegmentCount: 2,
})

const first = `## 视频编号 01｜重逢
场景：客厅
### 镜头01（0–7秒｜近景）
- 0–7秒｜林晚推门而入。林晚：“你怎么会在这里”
### 镜头02（7–15秒｜全景）
- 7–15秒｜苏然放下茶杯，缓缓起身。
←衔接至视频02：灯灭`
const second = `## 视频编号 02
场景：阳台
### 镜头01（0–15秒｜远景）
- 0–15秒｜两人并肩而立。
←衔接至下集：黑场`
const storyboard = `# 分镜\n\n${first}\n\n\n${second}\n\n## 自检\n- [x] 无误`

describe('the hash of a report', () => {
  const text = '甲\n- 乙\n## 自检\n- 丙'

  it.each([
    [hashStoryboardCheckText('甲 \r\n\r\n*  乙\n## 自检\n+ 丙'), undefined, true],
    [hashStoryboardCheckText(`${text}丁`), undefined, false],
    [textFingerprint('甲\n+\t乙\n## 自检\n+\t丙'), undefined, true],
    [textFingerprint('甲\n- 乙\n## 自检\n* 丙'), undefined, true],
    [textFingerprint(text.replace('甲', '甲 \n')), text.replace('甲', '甲 \n'), true],
    [textFingerprint('别的'), '别的', false],
  ])('outlasts only what an editor changes in passing (%#)', (hash, reference, matches) => {
    expect(matchesStoryboardCheckHash(hash, text, reference)).toBe(matches)
  })
})

describe('the rule check', () => {
  it.each([
    ['', '', []],
    ['## 自检', '## 备注', ['static-structure-document medium']],
    [second, '', ['static-structure-document medium']],
    ['（0–15秒｜远景）', '（远景）', ['static-structure-02-01 high']],
    [/15秒(?=｜[远两])/g, '16秒', ['static-structure-02-01 high', 'static-structure-02-01-2 medium']],
    ['缓缓起身。', '林晚（低声）：“你怎么会在这里”', ['static-continuity-01-02 medium']],
    ['两人', '（服装原文未指定）她身穿红色长裙，两人', ['static-modules-02-01 medium']],
    ['两人', '身穿红色长裙的林晚停步，两人', [], '| 林晚 | 红裙（原文） |\n| 苏然 | 服装原文未指定 |'],
    ['两人', '身穿红色长裙的苏然停步，两人', ['static-modules-02-01 medium'], '| 苏然 | 服装原文未指定 |'],
    ['两人', '林晚身穿红色长裙，两人', [], '| 全片 | 季节原文未指定 |'],
  ])('finds what comes of changing %s into "%s"', (old, text, found, locks = '') => {
    const issues = collectStoryboardStaticIssues(`${locks}\n${storyboard.replace(old, text)}`, options)
    expect(issues.map(({ id, confidence }) => `${id} ${confidence}`)).toEqual(found)
  })

  it('reads quotations and their speakers', () => {
    expect(findBalancedQuotedSpans('“甲「乙「丙」」"丁""戊"').map(({ content }) => content)).toEqual([
      '乙「丙」',
      '丁',
      '戊',
    ])
    // A model that has lost its way.
    expect(findBalancedQuotedSpans('“'.repeat(500_000))).toEqual([])
    expect(extractStoryboardShotDialogue('对白：林晚 OS：“走”<BR/>音效：“砰”，苏然说：「好」，写着“福”')).toEqual([
      { speaker: '林晚', content: '走' },
      { speaker: '苏然', content: '好' },
    ])
  })
})

describe("a model's review", () => {
  const evidence = [{ shotId: '01-01', quote: '推门而入' }]
  const checks = STORYBOARD_CHECK_DIMENSIONS.map((id) => ({ id, status: 'checked', summary: '已核对', evidence }))
  const issue = {
    category: 'source',
    shotIds: ['01-02'],
    outputQuote: '放下茶杯',
    sourceQuote: '摔了茶杯',
    message: '不符',
  }
  const review = (reply: object) =>
    parseStoryboardSemanticCheck(JSON.stringify({ checks, issues: [], ...reply }), '苏然摔了茶杯。', storyboard)

  it('is complete when all its evidence is found', () => {
    const transition = { ...issue, category: 'continuity', outputQuote: '←衔接至视频02', sourceQuote: '' }
    expect(
      review({ issues: [{ message: '台词说不完' }, { ...issue, message: '漏了原文的“台词说不完”' }, transition] }),
    ).toMatchObject({
      status: 'completed',
      issues: [{ id: 'model-2', confidence: 'medium' }, { id: 'model-3' }],
    })
  })

  it('is complete whatever words its summaries use', () => {
    const summary = '各镜时长与对白都已核对，语速自然'
    expect(review({ checks: checks.map((check) => ({ ...check, summary })) })).toMatchObject({ status: 'completed' })
  })

  it.each<[object, string]>([
    [{ checks: [...checks, checks[2]] }, 'continuity缺少'],
    [{ checks: checks.map((check) => ({ ...check, status: 'not-applicable' })) }, 'modules缺少'],
    [
      { checks: checks.map((check) => ({ ...check, evidence: [{ shotId: '01-02', quote: '推门而入' }] })) },
      'structure缺少',
    ],
    [{ issues: undefined }, '问题列表缺失'],
    [{ issues: [{ ...issue, outputQuote: '编造的句子' }] }, '第1条'],
    [{ issues: [{ ...issue, sourceQuote: '编造的原文' }] }, '第1条'],
    [{ issues: [{ ...issue, shotIds: ['01-02', '09-09'] }] }, '第1条'],
  ])('is incomplete otherwise (%#)', (reply, fault) => {
    const { status, issues, checks: judged } = review(reply)
    expect({ status, issues }).toEqual({ status: 'incomplete', issues: [] })
    expect(judged[1]).toMatchObject({ id: 'source', status: 'uncertain', summary: expect.stringContaining(fault) })
  })
})

describe('soft patches', () => {
  const issue = (id: string, shotId: string, outputQuote: string): StoryboardSoftCheckIssue => ({
    id,
    origin: 'model',
    category: 'continuity',
    shotIds: [shotId],
    outputQuote,
    message: '',
    suggestion: '',
    confidence: 'high',
  })
  const issues = [
    issue('cup', '01-02', '放下茶杯'),
    issue('door', '01-01', '推门而入'),
    issue('cut', '01-02', '←衔接至'),
  ]
  const edit = (oldText: string, newText: string, id = 'cup') => ({ oldText, newText, issueIds: [id] })
  const patch = (edits: object[]) => applyStoryboardSoftPatches(JSON.stringify({ edits }), storyboard, issues)

  it('change the cited words and nothing else', () => {
    expect(
      patch([edit('放下', '摔了'), edit('←衔接至视频02：灯灭', '←衔接至阳台', 'cut'), edit('茶杯，缓缓', '碗，慢慢')]),
    ).toBe(storyboard.replace('放下茶杯，缓缓', '摔了碗，慢慢').replace('视频02：灯灭', '阳台'))
  })

  it.each([
    [[], '未提供1–12处'],
    [[edit('放下', '摔\n了')], '越界'],
    [[edit('放下', '摔了', 'other')], '越界'],
    [[edit('林晚', '她', 'door')], '不唯一'],
    [[edit('缓缓起身', '起身')], '未覆盖'],
    [[edit('←衔接至下集', '←衔接至片尾', 'cut')], '超出问题对应镜头'],
    [[edit('推门而入。林晚', '进门。她', 'door')], '受保护'],
    [[edit('放下茶', '摔'), edit('茶杯', '碗')], '相互重叠'],
    [[edit('放下茶杯', '说：“坐”')], '改变镜头结构'],
  ])('are refused as a whole (%#)', (edits, message) => {
    expect(() => patch(edits)).toThrow(message)
  })
})

describe('the repair of one segment', () => {
  it('leaves every other character as it was, and takes no notes along', () => {
    const NOTES = '\n---\n\n**修改说明：**\n1. 换了房间。\n2. 其余镜头未动。\n'
    expect(
      replaceStoryboardVideoBlock(storyboard, 1, `已改：\n${first.replace('客厅', '书房')}\n${NOTES}`, options),
    ).toEqual({
      output: storyboard.replace('客厅', '书房'),
      replacedBlock: `${first}\n\n\n`,
    })
    const whole = `${first}\n${second}\n## 自检\n- [x] 无误`
    expect(replaceStoryboardVideoBlock(storyboard, 2, whole, options).output).toBe(storyboard)
    const headless = first.slice(first.indexOf('\n') + 1)
    expect(replaceStoryboardVideoBlock(storyboard, 1, headless, options).output).toBe(storyboard)
  })

  it.each([
    [`${storyboard}\n${first}`, first, '未能唯一定位'],
    [storyboard, second, '模型写的是视频02'],
    [storyboard, '抱歉，这一段无法重写。', '没有目标视频段'],
    [storyboard, `${first}\n${first}`, '不止一份'],
    [storyboard, first.replaceAll('15秒', '14秒'), '未通过结构检查：视频01'],
    [storyboard, `${first}\n\`\`\``, '没有写完整'],
  ])('is refused (%#)', (stored, repaired, message) => {
    expect(() => replaceStoryboardVideoBlock(stored, 1, repaired, options)).toThrow(message)
  })

  it('finds its neighbours', () => {
    expect(extractNextSegmentContinuityHead(second)).toBe(second.split('\n').slice(1, -1).join('\n'))
    expect(extractNextSegmentContinuityHead('')).toBe('')
    expect(extractStoryboardSegments(`${storyboard}\n## 视频编号 1\n## 视频编号 3a\n~~~\n## 视频编号 4`)).toEqual([
      { videoNumber: 1, title: '重逢' },
      { videoNumber: 2 },
    ])
  })

  it.each<[string, string, StoryboardSegmentPlan[], string[], boolean]>([
    ['修仙者对打', 'j-cut', [], ['action-montage'], false],
    ['修仙\n打', 'J-Cut，加一段搏斗', [], ['sound-bridge-counterpoint'], true],
    [
      '## 视频编号 01｜回忆',
      '',
      [
        { video: 1, title: '重逢', modules: ['action-montage'], useWuxi: true },
        { video: 2, title: '回忆', modules: ['flashback'], useWuxi: false },
      ],
      ['flashback'],
      false,
    ],
    ['打斗', '用 flashback', [{ video: 1, modules: ['pixel-game'], useWuxi: false }], ['flashback'], false],
  ])('loads what plan or words call for (%#)', (segment, note, plans, modules, useWuxi) => {
    const authorizing = normalizeStoryboardOptions({
      scriptSplitStoryboardWuxiEnabled: true,
      scriptSplitStoryboardCreative: { modules: ['action-montage', 'flashback', 'sound-bridge-counterpoint'] },
    })
    expect(resolveStoryboardSegmentRepairScope(authorizing, segment, [], note, plans, 1)).toEqual({
      modules,
      useWuxi,
      source: plans.length ? 'saved-plan' : 'inferred',
      droppedWuxi: !useWuxi,
      droppedModulesCount: 2,
    })
  })
})

import { describe, expect, it } from 'vitest'
import { closingLine } from '../split-notices'
import { isStoryboardSelfCheckHeading } from './automatic-readers'
import { compileScriptSplitProductionDocument } from './compile'
import { parseContinuityHint, parseDurationHint } from './readers'
import { hashProductionUnitSource, normalizeScriptSplitProductionText } from './source-text'
import { shotlistRow, shotlistUnit } from './testing'

const compile = (skillId: string, contentText: string, sourceHash = 'hash') =>
  compileScriptSplitProductionDocument({ documentId: ' doc 1 ', sourceHash, skillId, contentText })

describe('reading a split document', () => {
  it('hashes a unit whatever its line breaks and accents', () => {
    expect(['abc', ''].map(hashProductionUnitSource)).toEqual(['1a47e90b97952334', '811c9dc59e3779b9'])
    expect(hashProductionUnitSource('\ne\u0301\r\n甲\n')).toBe(hashProductionUnitSource('é\n甲'))
  })

  it.each([
    ['| 甲 | 乙 |\r\n|---|---|\r\n| 短 |\r\n| 一<br/>二 | 三 |', '| 甲 | 乙 |\n|---|---|\n| 短 |\n| 一 二 | 三 |'],
    ['<h2>B01</h2><p>&#x4E2D;&#60;b&#62;&amp;#65;&#0; </p><ul><li><p>甲</p></li></ul>', '## B01\n中<b>&#65;&#0;\n- 甲'],
  ])('brings %j to Markdown', (stored, markdown) => {
    expect(normalizeScriptSplitProductionText(stored)).toBe(markdown)
  })

  it.each([
    ['约3秒后。**seedance_target_duration_seconds**: 14s', 14, 'auto'],
    ['时长：0秒\n约 2.5 秒\n连续性：转场', 2.5, 'reset'],
    ['## 生成单元 1：重逢（约12秒）\n林晚停顿（约3秒）', 12, 'auto'],
    ['沈砚：预计30秒后引爆。\n△ 屏幕：通话时长：30秒', null, 'auto'],
    ['时长：5s\n转场\n连续性：承接上一片段', null, 'continue'],
  ])('reads the hints of %j', (text, seconds, continuity) => {
    expect([parseDurationHint(text), parseContinuityHint(text)]).toEqual([seconds, continuity])
  })
})

describe('layouts', () => {
  const bundle = '【资产】\n@林晚\n【分镜】\n镜头1（近景）：@路人 走过\n【禁止项】\n无\n【强制声明】\n无\n'

  it.each([
    [
      'storyboard-shots',
      '| 镜头9 | 1秒 |\n## 视频提示词基础列表\n| 镜头 3 | 5秒 | | 推门 |\n| 镜头4 | 5s |\n## 附录\n| 镜头5 | 1秒 |',
      [
        ['镜头3', '推门', 5, 1],
        ['镜头4', '镜头4', null, 1],
      ],
      '时长：5秒\n标题：推门',
    ],
    [
      'tarvik-director',
      '第9镜\n## **阶段 B 按场次出稿**\n第 01 镜\n约3秒',
      [['shot-01', '第01镜', 3, 1]],
      '第 01 镜\n约3秒',
    ],
    [
      'fenwei-fenjing',
      '<h3>片段 7</h3><p><strong>分镜组片段提示词</strong>：</p><p>雨夜</p><p><strong>备注</strong>：无</p>',
      [['segment-007', '片段 007', null, null]],
      '雨夜',
    ],
    [
      'fenwei-duanju-fenjing',
      '### S05\nSeedance 2.0 多分镜总提示词：\n镜头 1：推门\n#### 逐镜导演卡与备用单镜提示词\n镜头1：备用',
      [['S05', 'S5', null, 1]],
      '镜头 1：推门',
    ],
    [
      'brisa-emotion-director-30s-shotlist',
      bundle + bundle,
      [
        ['unit-1', '生成单元1', 30, 1],
        ['unit-2', '生成单元2', 30, 1],
      ],
      bundle.trim(),
    ],
    [
      'script-to-drama-prompt',
      `（第02段｜雨）\n${bundle}`,
      [['unit-2', '生成单元2', null, 1]],
      `（第02段｜雨）\n${bundle.trim()}`,
    ],
  ])('cuts a document of %s', (skillId, text, expected, firstPrompt) => {
    const { units, warnings, requiresManualReview } = compile(skillId, text)
    expect(
      units.map((unit) => [unit.source.externalUnitId, unit.title, unit.durationHintSec, unit.internalShotCount]),
    ).toEqual(expected)
    expect([units[0]?.submissionPrompt, warnings, requiresManualReview]).toEqual([firstPrompt, [], false])
  })

  it.each([
    ['my-fine-storyboard-v1', '甲', ['Skill“my-fine-storyboard-v1”尚未声明剧本工作室生产格式，请人工确认生产单元。']],
    ['fine-storyboard-v1', '<p></p>', ['分镜文档缺少 documentId、sourceHash、skillId 或正文，无法安全导入。']],
    ['Fine-Storyboard-V1 ', '## B01', ['精细分镜正文没有识别到 B01、B02……生产段。']],
    [
      'fine-storyboard-v1',
      '## B02 —\n目标时长：15.5',
      [
        'B02缺少“Seedance 2.0 多分镜总提示词”。',
        'B02目标时长 15.5 秒超过当前模型 15 秒上限，已阻断自动生产。',
        'B02没有识别到段内镜头。',
        'B 段编号不连续，无法安全导入。',
      ],
    ],
    ['brisa-emotion-director-15s-shotlist', `## 生成单元 3\n${bundle}`, ['生成单元3缺少：全局锁定、固定台词。']],
    ['fenwei-fenjing', '没有片段', []],
  ])('asks for a person: %s, %j', (skillId, text, warnings) => {
    expect(compile(skillId, text)).toMatchObject({ warnings, requiresManualReview: true })
  })

  it.each([
    [
      'fine-storyboard-v1',
      '## B01 — 雨夜\n- **目标时长：** 约 12 秒（2镜）\n- **人物**：林晚\n**【Seedance 2.0 多分镜总提示词】**\n- **镜头1**（4秒）：推门\n### 【终检】\n通过',
      ['B01', '雨夜', 12, 1, 1, '- **镜头1**（4秒）：推门'],
    ],
    [
      'fenwei-fenjing',
      '## **片段001｜雨夜**\n- 人物：1）林晚（黑裙，湿发）、2）沈舟\n- **分镜组片段提示词**：雨',
      ['segment-001', '片段 001', null, null, 2, '雨'],
    ],
    [
      'fenwei-fenjing',
      '## 【片段001】雨夜\n**分镜组片段提示词**：雨',
      ['segment-001', '片段 001', null, null, 0, '雨'],
    ],
    [
      'fenwei-duanju-fenjing',
      '## S01 3天后\n**Seedance 2.0 多分镜总提示词**：\n镜头1：雨',
      ['S01', '3天后', null, 1, 0, '镜头1：雨'],
    ],
    [
      'script-to-drama-prompt',
      `**（第2段｜约12秒）**\n${bundle}`,
      ['unit-2', '生成单元2', 12, 1, 1, `**（第2段｜约12秒）**\n${bundle.trim()}`],
    ],
    ['tarvik-director', '### **第1镜**\n推门', ['shot-1', '第1镜', null, 1, 0, '### **第1镜**\n推门']],
  ])('reads %s with the marks that models add', (skillId, text, expected) => {
    const { units, warnings } = compile(skillId, text)
    const facts = units.map(
      ({ source, title, durationHintSec, internalShotCount, assetMentions, submissionPrompt }) => [
        source.externalUnitId,
        title,
        durationHintSec,
        internalShotCount,
        assetMentions.length,
        submissionPrompt,
      ],
    )
    expect([facts, warnings]).toEqual([[expected], []])
  })

  it('sums a fine storyboard only when every unit has a duration', () => {
    const unit = (id: string, duration: string) =>
      `## ${id}：雨\n目标时长：${duration}\n【Seedance 2.0 多分镜总提示词】\n镜头1：推门\n【终检】\n通过\n`
    const whole = compile('fine-storyboard-v1', unit('B01', '12秒') + unit('B02', '13.5秒'))
    expect(whole).toMatchObject({ warnings: [], totalDurationSec: 25.5 })
    expect(whole.units[0]).toMatchObject({ id: 'vq-production-doc-1-B01', submissionPrompt: '镜头1：推门' })
    expect(compile('fine-storyboard-v1', unit('B01', '15'))).toMatchObject({ warnings: [], totalDurationSec: null })
  })

  it('keeps units with equal headings apart', () => {
    const { units } = compile('tarvik-director', '第1镜\n甲\n第1镜\n乙')
    expect(new Set(units.map(({ id }) => id)).size).toBe(2)
  })
})

describe('shot lists', () => {
  const compileUnit = (text: string) => compile('industrial-shotlist-seedance-v1', text)
  const withRows = (...rows: string[]) => shotlistUnit('SL01', { rows })

  it('reads the contract', () => {
    expect(compileUnit(shotlistUnit('SL01')).units[0]?.shotlist).toMatchObject({
      spatialLock: {
        characters: [
          { assetName: '林晚', screenSide: '左侧', depth: '前景', facing: '周屿', distance: '两步' },
          { assetName: '周屿', screenSide: '右侧', depth: '' },
        ],
        props: [{ assetName: '怀表', owner: '林晚' }],
      },
      axisLock: { axisDescription: '门到柜台', allowedCameraSide: '左侧', crossingPolicy: 'forbid' },
      endState: { summary: '两人对视' },
      frameContract: { firstPanel: '门', lastPanel: '怀表', inheritPreviousTail: false },
      blockingIssues: [],
    })
  })

  it('keeps the lines that close a document out of the last unit', () => {
    const unit = shotlistUnit('SL01')
    for (const note of ['修改说明：放慢了开门的动作。', '主要改动：\n1. 放慢了开门的动作。'])
      expect(compileUnit(`${unit}\n${closingLine('终检完成')}\n${note}`).units).toEqual(compileUnit(unit).units)
  })

  it.each([
    [withRows(shotlistRow(1, '0-3', '3.1'), shotlistRow(2, '3.1-12.1', '9')), [], 2, false],
    [
      withRows(shotlistRow(1, '0-3', '3.2秒'), shotlistRow(2, '2.8-6', '3.2'), shotlistRow(3, '7-9', '2s')),
      [
        '镜头1标注时长与起止时间差不一致。',
        '镜头1与镜头2时间重叠。',
        '镜头2与镜头3之间存在时间空隙。',
        'E区块末尾时间 9 秒与单元目标时长 12 秒不一致。',
      ],
      3,
      false,
    ],
    [
      withRows(shotlistRow(2, '3-3', '0', '右侧'), '2|短'),
      [
        'E区块镜头号应连续，当前为“2”。',
        'E区块镜头2起止时间格式无效。',
        'E区块镜头2时长必须为正数。',
        '镜头2轴侧“右侧”与允许摄影机侧“左侧”不一致。',
        'E区块第2行不足8列。',
      ],
      1,
      true,
    ],
    [withRows(`|${shotlistRow(1, '0-12', '12')}|`), ['E区块没有识别到“镜头号|起止时间|时长|……”数据行。'], 0, true],
    [
      `${shotlistUnit('SL01').replace('- 首格：门', '').replace('全程', '')}【固定尾句】`,
      [
        '固定尾句与 Skill reference 维护的唯一文本不一致。',
        '位置锁定区缺少首格定义。',
        '“固定尾句”出现 2 次，固定五块不得重复。',
      ],
      1,
      true,
    ],
  ])('judges unit %#', (text, issues, internalShotCount, requiresManualReview) => {
    const warnings = issues.map((issue) => `SL01：${issue}`)
    expect(compileUnit(text)).toMatchObject({ warnings, requiresManualReview, units: [{ internalShotCount }] })
  })
})

describe('automatic storyboards', () => {
  const { units, warnings } = compile(
    'director-storyboard-short-drama',
    `## 自检
## 2. 视觉与连续性锁定
- **画幅**：9:16
- 备注：不进提示词

| 对象 | 状态 |
|---|---|
| 全片 | 冷色 |
| 林晚：外套 | 湿透 |
| 周屿 | 戴眼镜 |

## 视频编号 01｜重逢
←承上：雨声；人物表演：屏息；光影与摄像：逆光；
- **人物**：C1
总时长：3秒
指代：C1=林晚
### 镜头01（0–3秒｜近景）
- 0–3秒｜她推门。
←衔接至：门铃
## 视频编号 02
| 镜号 | 时长 | 景别 / 机位 / 运动 | 画面与动作 | 对白 / 音效 |
|---|---|---|---|---|
| 1 | 2秒 | 近景 |
| 2 | 2秒 | 近景 | 回头 | |
## 视频编号 03
### 镜头01（0–3秒｜近景）
她停住。

【质量自检】
通过`,
  )

  it('rebuilds a segment in five sections', () => {
    expect(units[0]).toMatchObject({ durationHintSec: 3, assetMentions: [{ rawName: 'C1', kind: 'character' }] })
    expect(units[0]?.submissionPrompt.split('\n\n').slice(0, 4)).toEqual([
      '【01 全局画幅与光影】\n画幅：9:16\n光影与摄像：逆光\n承上衔接：雨声\n下段衔接：门铃',
      '【02 空间拓扑与资产映射】\n人物：C1\n总时长：3秒\n指代：C1=林晚\n固定状态：全片：冷色\n固定状态：林晚：外套：湿透',
      '【03 人物表演内核】\n人物表演：屏息',
      '【04 逐镜时间轴】\n镜头01（0–3秒｜近景）\n- 0–3秒｜她推门。',
    ])
  })

  it('reports faulty shots and keeps what can be read', () => {
    expect(warnings).toEqual([
      'V02：镜头表第 1 行无效（3 列），需人工复核。',
      'V03：方案 A 缺少有效的总时长。已保留原始段落提示词，需人工复核。',
    ])
    expect(units[1]?.submissionPrompt).toContain('镜头2（2秒｜近景）：回头\n')
    expect(units[2]?.submissionPrompt).toContain('她停住。\n\n【05')
  })

  it('tells a self-check from other lines', () => {
    const lines = ['### 6. 分镜自检（共 8 项）：', '**自检**', '## 视频编号 3 自检', '##自检']
    expect(lines.map(isStoryboardSelfCheckHeading)).toEqual([true, true, false, false])
  })
})

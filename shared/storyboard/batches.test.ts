import { describe, expect, it } from 'vitest'
import { inspectCompleteFenweiResumableDocument, inspectFenweiResumableBatch } from './fenwei-batches'
import {
  buildFenweiBatchCheckpoint,
  buildFineStoryboardCheckpoint,
  buildRecoveryCopy,
  buildShotlistCheckpoint,
  buildStagedSkillCheckpoint,
  buildTarvikStageBCheckpoint,
  stripFineStoryboardCheckpointNotice,
} from './split-notices'
import { isIncompleteScriptSplitDocument } from './unfinished'
import {
  FINE_STORYBOARD_UNIT_HEADING,
  inspectCompleteFineStoryboardDocument,
  inspectCompleteShotlistDocument,
  inspectFineStoryboardBatch,
  inspectShotlistBatch,
} from './unit-batches'

const units = (...ids: string[]) => ids.map((id) => `## ${id} — 标题\n正文`).join('\n')
const index = '## 完整 B 段索引\n- B01：重逢\nB02 — 对坐\n* 3\n- B01：重复\n4 个人\n- 12345：太长\n'
const marker = (attributes: string) => `\n<!-- VQ_FINE_STORYBOARD ${attributes} -->`

describe('documents of numbered units', () => {
  it('reads index, units and the last marker', () => {
    const text = `${index}${units('B01', 'b002')}\n- 9：不在索引里\n${marker('status=complete total=9')}`
    expect(inspectFineStoryboardBatch(`${text}\n<!--vq_fine_storyboard STATUS = Continue next=B03-->`)).toEqual({
      content: `${index}${units('B01', 'b002')}\n- 9：不在索引里`,
      controlStatus: 'continue',
      nextUnitId: 3,
      unitNumbers: [1, 2],
      indexedUnitNumbers: [1, 2, 3],
      requestsContinuation: true,
      hasFinalBatchDeclaration: false,
    })
    expect(
      inspectShotlistBatch('# SL 单元索引\nSL01：甲\n### SL01：甲\n## SL02\n<!-- VQ_SHOTLIST status=done total=1 -->'),
    ).toMatchObject({ indexedUnitNumbers: [1], unitNumbers: [1], totalUnitCount: 1, hasFinalBatchDeclaration: true })
    // A document of so many units would fill the memory before it is begun.
    expect(inspectFineStoryboardBatch(marker('status=continue next=B02 total=4000000000'))).toMatchObject({
      nextUnitId: 2,
      totalUnitCount: undefined,
    })
    const bold = '## **B段索引**\n- **B01**：甲\n- **B02：乙**\n## **B01** — 甲\n## **B02 — 乙**'
    expect(inspectFineStoryboardBatch(bold)).toMatchObject({ indexedUnitNumbers: [1, 2], unitNumbers: [1, 2] })
    expect([...bold.matchAll(FINE_STORYBOARD_UNIT_HEADING)].map(([, , title]) => title)).toEqual(['甲', '乙'])
    // Headings of a model's own are brought into form. Neither a part of a unit nor a basement is one.
    const loose = '# B2车库 B01-B02 总览\n## B01 甲\n### B01 衔接\n## **B02**（15秒）\n## B03段：丙\n## 片段B04：丁'
    expect(inspectFineStoryboardBatch(loose)).toMatchObject({
      unitNumbers: [1, 2, 3, 4],
      content: '# B2车库 B01-B02 总览\n## B01 — 甲\n### B01 衔接\n## B02 — （15秒）\n## B03 — 丙\n## B04 — 丁',
    })
  })

  it.each<[string, number[], boolean, string[]]>([
    [`${units('B01', 'B02')}\n全部 B 段已完成`, [1, 2, 2], true, []],
    ['', [1], false, ['没有识别到任何 B 段', '实际 B 段必须完整覆盖全局索引：B01']],
    [units('B01', 'B02', 'B02'), [], false, ['B 段编号存在重复', 'B 段编号必须从 B01 连续递增']],
    [units('B01') + marker('status=continue next=B02 total=9'), [1], true, []],
    [
      units('B01') + marker('status=continue next=B02'),
      [],
      true,
      ['仍声明存在下一批 B 段', '续批文档缺少最终完成声明'],
    ],
  ])('tells what a fine storyboard lacks (%#)', (text, expected, requireFinal, errors) => {
    expect(inspectCompleteFineStoryboardDocument(text, expected, requireFinal).errors).toEqual(errors)
  })

  it.each([
    ['## 完整B段索引', '1. B01：二十万\n2. **B02**：复印件'],
    ['**索引**', 'B01 二十万\nB02 复印件'],
    ['## 二、全局索引', '| 编号 | 内容 |\n| --- | --- |\n| B01 | 二十万 |\n| B02 | 复印件 |'],
    ['## B 单元索引', '- B01（15秒）：二十万\n- B02. 复印件'],
    ['## 完整B段索引（共2段）：', '- [ ] B01：二十万\n- 【B02】复印件'],
    ['## 完整 B 段索引', '- B03–B09：第二场\n- B01：二十万\n- B02：复印件'],
  ])('reads the index under %s', (heading, entries) => {
    const text = `${heading}\n\n${entries}\n\n${units('B01')}`
    expect(inspectFineStoryboardBatch(text)).toMatchObject({ indexedUnitNumbers: [1, 2], unitNumbers: [1] })
  })

  it('takes an index in one line for none', () => {
    const text = `## B段索引\nB01渡口 → B02货舱 → B03甲板\n${units('B01', 'B02')}`
    expect(inspectFineStoryboardBatch(text).indexedUnitNumbers).toEqual([])
  })

  it('names the units of a shot list in its errors', () => {
    expect(inspectCompleteShotlistDocument(units('SL02'), [1, 2]).errors).toEqual([
      'SL 单元编号必须从 SL01 连续递增',
      '实际 SL 单元必须完整覆盖全局索引：SL01、SL02',
    ])
  })
})

describe('atmosphere storyboards', () => {
  it.each([
    ['下一批（第2批）从片段005开始', 5, true],
    ['剩余片段范围：006–012', 6, true],
    ['下一批：005\n剩余片段范围：0条', 5, false],
    ['无后续批次，片段001至012已交付', undefined, false],
    ['下一批：005\n<!-- VQ_FENWEI_BATCH status=complete -->', 5, false],
    ['> 本批已交付001–004，下一批从片段005开始。\n老周：这是最后一批货。', 5, true],
    ['以上为第1批，下一批将从片段 005 继续', 5, true],
    ['回复“继续”生成下一批（005-008）', 5, true],
    ['老周：下一批货走3号码头。\n下一批货12号到港。\n△ 下一批从3号码头上岸', undefined, false],
    ['最后一批\n<!-- VQ_FENWEI_BATCH status=continue next=007 -->', 7, true],
  ])('reads whether "%s" asks for more', (text, nextSegmentNumber, requestsContinuation) => {
    expect(inspectFenweiResumableBatch(text)).toMatchObject({ nextSegmentNumber, requestsContinuation })
  })

  it('prefers number fields to headings and wants all sound covered', () => {
    const text = '## 完整片段索引\n| 片段001 | 甲 |\n- P2\n3：无\n## 片段 7\n- **片段编号**：001\n片段编号: 片段 P2\n'
    expect(inspectFenweiResumableBatch(text)).toMatchObject({ segmentNumbers: [1, 2], indexedSegmentNumbers: [1, 2] })
    for (const coverage of ['未覆盖声音：0条', '未覆盖声音为0', '未覆盖声音：无', '所有声音均已逐字覆盖，核对通过']) {
      expect(inspectCompleteFenweiResumableDocument(text + coverage, [1, 2]).valid).toBe(true)
    }
    expect(inspectCompleteFenweiResumableDocument('## 片段 2\n未覆盖声音：03条', [1], true).errors).toEqual([
      '片段编号必须从001连续递增，当前为：002',
      '实际片段必须完整覆盖首批索引：001',
      '缺少最终“未覆盖声音为0”的覆盖结果',
      '续批文档缺少最后一批声明',
    ])
  })
})

describe('unfinished documents', () => {
  const whole = index + units('B01', 'B02', 'B03')
  const html = '<h2>B段索引</h2><ul><li><p><strong>B01</strong>：甲</p></li></ul><h3 id="a">B01：甲</h3>'

  it.each([
    [buildRecoveryCopy(whole), true],
    [buildFineStoryboardCheckpoint(index + units('B01'), 'B01'), true],
    [buildFineStoryboardCheckpoint(units('B01'), 'B01'), true],
    [buildShotlistCheckpoint(units('SL01'), 'SL01'), true],
    [buildFenweiBatchCheckpoint('## 片段 1', 1), true],
    [buildStagedSkillCheckpoint('前半'), true],
    [buildTarvikStageBCheckpoint('阶段A'), true],
    [`${html}<p>&lt;!-- VQ_FINE_STORYBOARD status=continue --&gt;</p>`, true],
    [`甲<br>乙${marker('status=continue')}`, true],
    [`最后一批${marker('status=continue')}`, false],
    [`老周：最后一批货今晚到${marker('status=continue')}`, true],
    ['<h3>镜头01</h3><p>老周：下一批货走3号码头。</p>', false],
    [buildFineStoryboardCheckpoint(whole, 'B03'), false],
    [`${html}<blockquote><p>⚠️ 精细分镜生成中：已完成 B01-B01</p></blockquote>`, false],
    ['<p>随便一份文稿</p>', false],
  ])('are told from finished ones (%#)', (content, isUnfinished) => {
    expect(isIncompleteScriptSplitDocument(content)).toBe(isUnfinished)
  })

  it('lose the notices of all earlier runs', () => {
    const twice = buildFineStoryboardCheckpoint(buildFineStoryboardCheckpoint(buildRecoveryCopy('甲'), 'B01'), 'B01')
    expect(stripFineStoryboardCheckpointNotice(`${twice}\n\n乙`)).toBe('甲\n乙')
  })
})

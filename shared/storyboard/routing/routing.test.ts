/*
 * Tests three things in turn: which routing tables the parser accepts, which reference files the
 * selection returns or refuses, and what the projections cut from a reference's text. Two shared
 * tables, one of version 4 and one of version 5, are varied by spreading changes over them.
 * Selection cases pass through the parser first, so their tables must be valid as well. Refusals
 * are compared by a fragment of the user's message, and selections by file names in order.
 */
import { describe, expect, it } from 'vitest'
import { projectStoryboardFocusedBatchReference, projectStoryboardReviewReference } from './project'
import { storyboardSelectedReferences } from './select'
import { parseStoryboardRouting } from './table'

/**
 * The parser demands this shape for genres and modules: the first file of an id sits in the folder
 * of its kind and bears the id as its name.
 */
const own = (folder: string, ...ids: string[]) =>
  Object.fromEntries(ids.map((id) => [id, [`references/${folder}/${id}.md`]]))

/**
 * An older table without camera, audio or other version 5 groups and without the manic performance
 * style. The refusal cases below depend on these gaps.
 */
const base = {
  version: 4,
  common: ['common.md'],
  source: { novel: ['novel.md'], 'screenplay-verbatim': ['verbatim.md'], 'screenplay-adapted': ['adapted.md'] },
  performance: { native: ['native.md'], 'q-expression': ['q.md'], 'abstract-performance': ['abstract.md'] },
  optional: { wuxi: ['wuxi.md'], 'content-review': ['review.md'] },
  genres: own('genres', 'comedy'),
  modules: own('modules', 'flashback', 'hero-moment', 'model-beat', 'phone-chibi', 'guoman-emotion-swing'),
}
/**
 * The tall framing names one file twice on purpose. A repeat inside one group is no overlap, and
 * the selection returns the file once. Audio has a single policy, which leaves another one to be
 * refused.
 */
const latest = {
  ...base,
  version: 5,
  camera: { wild: ['wild.md'], accent: ['accent.md'], balanced: ['balanced.md'] },
  emotion: { restrained: ['restrained.md'] },
  framing: { '9:16': ['tall.md', 'tall.md'], '16:9': ['wide.md'] },
  audio: { 'full-bgm': ['bgm.md'] },
  medium: { 'live-action': ['live.md'], 'comic-3d': ['3d.md'], 'comic-2d': ['2d.md'] },
}

/**
 * Turns a throw into text, so that accepted and refused tables fit in one list of cases. The text
 * starts with the error's name, which is why callers look for a fragment and not for equality.
 */
const messageOf = (action: () => unknown) => {
  try {
    action()
  } catch (error) {
    return String(error)
  }
  return 'accepted'
}

describe('a routing file', () => {
  // The four path cases are a parent folder, a drive letter, a backslash and an empty segment. The
  // overlap cases differ in which check fires first, so each expects the message of its own group.
  // The last case has 201 distinct files, one above the limit.
  it.each<[object, string]>([
    [latest, 'accepted'],
    [{ ...base, common: ['../x.md'] }, '版本不兼容或配置无效'],
    [{ ...base, common: ['C:/x.md'] }, '版本不兼容或配置无效'],
    [{ ...base, common: ['a\\x.md'] }, '版本不兼容或配置无效'],
    [{ ...base, common: ['a//x.md'] }, '版本不兼容或配置无效'],
    [{ ...base, version: 6 }, '版本不兼容或配置无效'],
    [{ ...base, modules: { ...base.modules, 'new-b': [], 'new-a': [] } }, '不支持技能中的模块（new-b、new-a）'],
    [{ ...base, common: ['references/genres/comedy.md'] }, '不得混入其他路由'],
    [{ ...base, genres: { comedy: ['common.md'] } }, '必须逐项对应独立资料'],
    [{ ...base, camera: { wild: ['native.md'] } }, '运镜资料与其他路由重叠'],
    [{ ...base, optional: { wuxi: ['same.md'], 'content-review': ['same.md'] } }, '可选资料与其他路由重叠'],
    [{ ...latest, framing: { '9:16': ['accent.md'], '16:9': [] } }, '独立维度资料与其他路由重叠'],
    [{ ...base, common: Array.from({ length: 201 }, (_, index) => `${index}.md`) }, '路由文件过多'],
  ])('%#: %s', (table, message) => {
    expect(messageOf(() => parseStoryboardRouting(JSON.stringify(table)))).toContain(message)
  })
})

describe('the selection', () => {
  const creative = (...modules: string[]) => ({ scriptSplitStoryboardCreative: { modules } })
  // Goes through JSON text and the parser, as a table does that arrives in a package.
  const select = (table: object, context: object) =>
    storyboardSelectedReferences(
      { task: 'short-drama-script-split', context },
      parseStoryboardRouting(JSON.stringify(table)),
    )

  it.each<[object, object, string]>([
    [latest, {}, 'common novel native'],
    [
      latest,
      {
        scriptSplitStoryboardSourceMode: 'screenplay',
        scriptSplitScreenplayDialogueMode: 'adapted',
        scriptSplitStoryboardWuxiEnabled: true,
        scriptSplitStoryboardWildCameraLevel: 'accent',
        scriptSplitStoryboardEmotionImpactLevel: 'extreme',
        scriptSplitStoryboardAspectRatio: '9:16',
        scriptSplitStoryboardCreative: { genre: 'comedy', modules: ['flashback'] },
      },
      'common adapted native wuxi accent guoman-emotion-swing tall comedy flashback',
    ],
    // A module that was renamed is found under its old id, and the hero's entrance keeps its old companion.
    [base, creative('hero-moment', 'private-chat'), 'common novel native hero-moment model-beat phone-chibi'],
  ])('%#: %s', (table, context, files) => {
    // Strips folders and the ending, so "references/modules/flashback.md" becomes "flashback".
    // Joining the names checks their order and the absence of duplicates too.
    const names = select(table, context).files.map((file) => file.replace(/^.*\/|\.md$/g, ''))
    expect(names.join(' ')).toBe(files)
  })

  // The version in the message depends on the option, not on the table, since each option came
  // with its own minimum. A module without a known minimum gets the general request for a newer
  // package.
  it.each<[object, object, string]>([
    [base, { scriptSplitStoryboardWildCameraLevel: 'balanced' }, '“分档狂野运镜”，请同步技能1.10.0'],
    [base, { scriptSplitStoryboardWildCameraLevel: 'full' }, '“狂野运镜”，请同步技能1.6.0'],
    [base, { scriptSplitStoryboardStyle: 'manic-performance' }, '“癫狂表演”，请同步技能1.5.0'],
    [latest, { scriptSplitStoryboardAudioPolicy: 'editor-lyric-bgm' }, '请同步技能1.12.1'],
    [base, { scriptSplitStoryboardCreative: { genre: 'mystery' } }, '“悬疑推理”题材'],
    [base, creative('spatial-blocking-protocol'), '“多人站位调度”，请同步技能1.15.0'],
    [base, creative('screen-text'), '请同步新版技能包'],
  ])('refuses what the skill cannot render (%#)', (table, context, message) => {
    expect(messageOf(() => select(table, context))).toContain(message)
  })

  it('gives a plan no module, a batch only its own, and refuses a missing one before anything is written', () => {
    const focused = (phase: string, more = {}) => ({
      scriptSplitStoryboardWuxiEnabled: true,
      ...creative('flashback', 'hero-moment'),
      scriptSplitExecutionProfile: 'storyboard-focused-batched-v1',
      scriptSplitPhase: `storyboard-${phase}`,
      ...more,
    })
    // A plan keeps the common, source and performance files. The four omitted are the wuxi file,
    // flashback, hero-moment and its companion model-beat.
    const plan = select(base, focused('focused-plan'))
    expect(plan.files).toEqual(['common.md', 'novel.md', 'native.md'])
    expect(plan.omittedFiles).toHaveLength(4)
    // The plan itself would load no module file, yet the unsupported module is refused here,
    // because the whole choice is checked before the phase narrows it.
    const unwritable = { ...focused('focused-plan'), ...creative('screen-text') }
    expect(messageOf(() => select(base, unwritable))).toContain('尚不支持')

    const segment = { video: 1, modules: ['flashback'], useWuxi: false }
    const batch = { batchIndex: 1, totalBatches: 2, isFinalBatch: false, videoNumbers: [1], segments: [segment] }
    const scope = { scriptSplitFocusedBatchScope: { ...batch, modules: ['flashback'] } }
    // The first three files are the ones a plan gets as well. The hero-moment module and wuxi are
    // chosen in the options but absent from this batch's scope.
    expect(select(base, focused('focused-batch', scope)).files.slice(3)).toEqual(['references/modules/flashback.md'])

    const repair = {
      scriptSplitSegmentRepairTarget: { videoNumber: 1 },
      scriptSplitSegmentRepairScope: { modules: [], useWuxi: true },
    }
    // The repair scope decides here, not the modules in the options: no module, but wuxi.
    expect(select(base, focused('segment-repair', repair)).files.slice(3)).toEqual(['wuxi.md'])
  })
})

describe('what a phase leaves out of a reference', () => {
  const fence = (language: string, text: string) => `\`\`\`${language}\n${text}\n\`\`\``

  it('drops worked examples for a reviewer, but not the format that the contract prescribes', () => {
    // The second fence stands under a heading that is no example, and the third is never closed
    // because its last three characters are cut off. Both must survive, so exactly the first one
    // goes.
    const text = `## 示例\n${fence('', '对话')}\n${'字'.repeat(180)}\n## 用法\n${fence('', '保留')}\n## 反例\n${fence('', '未关闭').slice(0, -3)}`
    const module = projectStoryboardReviewReference('references/modules/flashback.md', text)
    expect(module).toEqual({
      content: text.replace(`${fence('', '对话')}\n`, ''),
      omittedSections: ['纯示例 fenced block'],
    })
    expect(projectStoryboardReviewReference('references/output-contract.md', text).content).toBe(text)
  })

  it('drops the lesson with the heading and the records of a novel source', () => {
    const text = [
      '## 本地来源清单示例',
      '先看这份：',
      fence('json', '{}'),
      '余下的规则',
      '## 专项回读',
      '- 小说模式：已完整回读 三章',
      '- 逐段核对',
    ].join('\n')
    expect(projectStoryboardReviewReference('references/novel-input.md', text)).toEqual({
      content: '余下的规则\n## 专项回读\n- 逐段核对',
      omittedSections: ['本地来源清单示例 / json示例及引导', '专项回读 / 样例学习记录'],
    })
  })

  // Repeats the dispatch section as often as asked, to show what happens when that heading is
  // missing or ambiguous.
  const workflow = (dispatches: number) =>
    [
      '### 1. 先做五维导演规划',
      '五维',
      ...Array(dispatches).fill('#### 已选模块的统一导演调度\n按主次'),
      '### 5. 编写逐视频镜头表',
      '写镜头',
      '### 6. 最后写自检与独立软校验',
      '核对',
    ].join('\n')
  // One dispatch section is kept while the planning text above it goes. With two, neither is kept.
  // The closing self-check stage stays for the final batch alone.
  it.each([
    [1, false, '#### 已选模块的统一导演调度\n按主次\n\n### 5. 编写逐视频镜头表\n写镜头\n'],
    [2, false, '### 5. 编写逐视频镜头表\n写镜头\n'],
    [0, true, '### 5. 编写逐视频镜头表\n写镜头\n### 6. 最后写自检与独立软校验\n核对'],
  ])(
    'keeps of the planning only its one dispatch for a batch (%i, final: %s)',
    (dispatches, isFinalBatch, expected) => {
      const path = 'references/production-workflow.md'
      const { content } = projectStoryboardFocusedBatchReference(path, workflow(dispatches), { isFinalBatch })
      expect(content).toBe(expected)
    },
  )
})

// The samples go through the host's own prompts and the checks of a model's answers.
import { buildScriptSplitStageTransportBlock } from '@main/ai/agent/stage-transport'
import { getTaskHandler } from '@main/ai/tasks/registry'
import { buildPromptInput } from '@main/skills/prompt-input'
import { inspectCompleteFenweiResumableDocument } from '@shared/storyboard/fenwei-batches'
import { normalizeStoryboardFocusedBatchScope } from '@shared/storyboard/focused-batches'
import {
  assembleFocusedStoryboardDocument,
  extractStoryboardSegmentBatchOutput,
} from '@shared/storyboard/focused-documents'
import { parseStoryboardFocusedPlan } from '@shared/storyboard/focused-plan'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { extractStoryboardScreenplayDialogue } from '@shared/storyboard/screenplay-plan'
import { splitStoryboardVideoBlocks } from '@shared/storyboard/segments'
import { parseStoryboardSemanticCheck } from '@shared/storyboard/semantic-check'
import { applyStoryboardSoftPatches } from '@shared/storyboard/soft-patches'
import type { ScriptSplitContext } from '@shared/storyboard/split-context'
import { SCRIPT_SPLIT_TASK, STAGED_PROFILES, type StagedSplitKind } from '@shared/storyboard/split-profiles'
import { collectStoryboardStaticIssues } from '@shared/storyboard/static-check'
import { inspectCompleteFineStoryboardDocument, inspectCompleteShotlistDocument } from '@shared/storyboard/unit-batches'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { asText } from '@shared/values'
import { expect, it, test } from 'vitest'
import { taskTypeOf } from '../request'
import { sampleTextOfTask } from '../sample-texts'

/**
 * There is no colon in this text, so no line is read as a speaker's speech. The quoted question
 * counts as narration, and the cut at sentence marks makes “…？” one beat and 周屿没有抬头。 the next.
 */
const NOVEL = [
  '雨停的时候，渡口只剩下最后一条船。林晚把信按在胸口，踏上了湿滑的跳板。',
  '“这么晚过江，是去找人，还是躲人？”周屿没有抬头。',
  '她正要回答，对岸那座空了三年的宅子里，忽然亮起了一盏灯。',
].join('\n\n')
/**
 * The three spoken lines cover a bare name, a name with a stage direction before the colon and a
 * name with OS. The △ lines supply the narration between them.
 */
const SCREENPLAY = [
  '第1集：夜渡',
  '1-1 夜 外 渡口',
  '人物：林晚、周屿',
  '△ 林晚踏上跳板。',
  '周屿（横过竹篙）：这么晚过江，是找人，还是躲人？',
  '林晚：找一个欠我真相的人。',
  '△ 对岸亮起一盏灯。',
  '周屿OS：她果然来了。',
].join('\n')

/**
 * The test of whole storyboards expects the asset mentions in this same order. No prop is given.
 */
const ASSETS: Partial<ScriptSplitContext> = {
  scriptSplitEpisodeAssets: [
    { kind: 'character', name: '林晚' },
    { kind: 'character', name: '周屿' },
    { kind: 'scene', name: '渡口' },
  ],
}

/** What the local cloud answers, after the host has read it. */
function ask(source: string, given: Partial<ScriptSplitContext>): string {
  const handler = getTaskHandler(SCRIPT_SPLIT_TASK)
  const context = { ...ASSETS, ...given, chapterContentSnapshot: source }
  // The host builds the prompt as it would for a model, so a change in its block names or wording
  // shows up here as a sample of the wrong form.
  const input = buildPromptInput({ task: SCRIPT_SPLIT_TASK, context }, [], undefined, handler)
  const { system, user } = handler.buildPrompt(input)
  const transport = buildScriptSplitStageTransportBlock({ task: SCRIPT_SPLIT_TASK, context, settings: {} })
  const prompt = [system, transport, user].join('\n\n')
  const content = sampleTextOfTask(taskTypeOf(prompt), prompt)
  // Checked on the raw reply, before the host reads it. This holds for the JSON answers too: a
  // review carries the mark in its summaries, a repair in its new text.
  expect(content).toContain('示例')
  // Callers get what the handler makes of the reply, not the reply itself. A handler without this
  // hook yields no content, and the tests that follow would then fail on the text.
  return asText((handler.finalizeWithInput?.({ content }, input) as { content?: unknown } | undefined)?.content)
}

/**
 * The document id and hash are fixed fillers; only the skill and the text differ between the
 * tests.
 */
const compile = (skillId: string, contentText: string) =>
  compileScriptSplitProductionDocument({ documentId: 'd', sourceHash: 'h', skillId, contentText })

// Durations, pacings and segment counts are mixed so that the clamping of shot counts and the
// sharing of beats are tried with few and many shots, and with a count that the sample has to
// choose for itself.
it.each([
  ['15', 'classic', 2],
  ['20', 'classic', 3],
  ['30', 'classic', 5],
  ['45', 'classic', 'unlimited'],
  ['20', 'fast-cut', 1],
  ['45', 'fast-cut', 3],
  ['20', 'acting-long-take', 2],
  ['45', 'acting-long-take', 2],
])('a storyboard of %s seconds, %s, %s segments has no fault', (duration, shotPacing, segmentCount) => {
  for (const [source, sourceMode] of [
    [NOVEL, 'novel'],
    [SCREENPLAY, 'screenplay'],
  ] as const) {
    const context = {
      scriptSplitStoryboardSourceMode: sourceMode,
      scriptSplitStoryboardDuration: duration,
      scriptSplitStoryboardShotPacing: shotPacing,
      scriptSplitStoryboardSegmentCount: segmentCount,
    }
    const storyboard = ask(source, context)
    // The checker gets options normalized from the same context that went into the prompt, so both
    // sides judge by the same duration, pacing and number of segments.
    expect(collectStoryboardStaticIssues(storyboard, normalizeStoryboardOptions(context))).toEqual([])
    const { units, warnings } = compile('director-storyboard-short-drama', storyboard)
    expect(warnings).toEqual([])
    expect(units[0]?.assetMentions.map(({ rawName }) => rawName)).toEqual(['林晚', '周屿', '渡口'])
    if (sourceMode === 'screenplay') {
      // The colon and the quotation marks are part of the check: a line that was shortened, or
      // merged into the narration, would not match.
      for (const { text } of extractStoryboardScreenplayDialogue(source, normalizeStoryboardOptions(context)))
        expect(storyboard).toContain(`：“${text}”`)
    }
  }
})

test.each(['novel', 'screenplay'])(
  'the focused route: a plan with its modules, then every batch, from a %s',
  (mode) => {
    const source = mode === 'novel' ? NOVEL : SCREENPLAY
    const { profile, first, later } = STAGED_PROFILES.focused
    // Three modules and three segments, so the plan puts one module on each segment. The two
    // batches expected below then hold one and two of them.
    const common = {
      scriptSplitExecutionProfile: profile,
      scriptSplitStoryboardSourceMode: mode,
      scriptSplitStoryboardDuration: '45',
      scriptSplitStoryboardSegmentCount: 3,
      scriptSplitStoryboardFocusedRoutingEnabled: true,
      scriptSplitStoryboardCreative: { modules: ['action-montage', 'flashback', 'mind-read'] },
    }
    const options = normalizeStoryboardOptions(common)
    // A novel has no numbered lines, so the plan is parsed without a list of expected dialogue.
    const expectedDialogues = mode === 'screenplay' ? extractStoryboardScreenplayDialogue(source, options) : undefined
    const plan = parseStoryboardFocusedPlan(ask(source, { ...common, scriptSplitPhase: first }), options, {
      expectedDialogues,
    })
    expect(plan.bucketingWarnings).toBeUndefined()
    expect(plan.batches.map(({ modules }) => modules)).toEqual([['action-montage'], ['flashback', 'mind-read']])

    // Each batch is asked for by itself, with its scope taken from the parsed plan. The segment
    // titles, cues and dialogue ids of the plan are thus what the second phase really works from.
    const outputs = plan.batches.map((batch) => {
      const scriptSplitFocusedBatchScope = normalizeStoryboardFocusedBatchScope(batch, options)
      const reply = ask(source, { ...common, scriptSplitPhase: later, scriptSplitFocusedBatchScope })
      return extractStoryboardSegmentBatchOutput(reply, batch.videoNumbers, batch.isFinalBatch)
    })
    const blocks = outputs.map(({ videosMarkdown }) => videosMarkdown)
    // Only the reply to the final batch ends with a self-check, hence the last output is the one
    // to take it from.
    const document = assembleFocusedStoryboardDocument(plan.planMarkdown, blocks, outputs.at(-1)?.selfCheckMarkdown)
    expect(collectStoryboardStaticIssues(document, options)).toEqual([])
    // At about three seconds a shot, 45 seconds give 15 shots, so the last frame of the third
    // segment is shot 15. The status has to be filled: an empty one fails on \S+.
    expect(document).toMatch(/## 自检\n\n- \[x\] 剧情重点：.+\n- \[x\] 尾帧：视频03镜15；状态：\S+$/)
    for (const { text } of expectedDialogues ?? []) expect(document).toContain(`：“${text}”`)
  },
)

it.each<
  [StagedSplitKind, string, typeof inspectCompleteShotlistDocument | typeof inspectCompleteFenweiResumableDocument]
>([
  ['fine', 'fine-storyboard-v1', inspectCompleteFineStoryboardDocument],
  ['shotlist', 'industrial-shotlist-seedance-v1', inspectCompleteShotlistDocument],
  ['fenwei', 'fenwei-fenjing', inspectCompleteFenweiResumableDocument],
])('%s: six units in two batches make a finished document', (kind, skillId, inspect) => {
  const { profile, first, later } = STAGED_PROFILES[kind]
  const request = { scriptSplitExecutionProfile: profile }
  const opening = ask(SCREENPLAY, { ...request, scriptSplitPhase: first })
  // Four of six units come first, so the marker names the fifth. The anchor at the end makes sure
  // that nothing follows the marker.
  expect(opening).toMatch(/status=continue next=(?:B|SL|0)05 total=6 -->$/)
  // The first reply goes back in as prior output. From it the sample learns that four units are
  // done and that six are indexed, and it writes only units 5 and 6.
  const rest = ask(SCREENPLAY, { ...request, scriptSplitPhase: later, scriptSplitPriorOutput: opening })
  const document = `${opening}\n\n${rest}`
  // The joined text must hold every unit from 1 to 6, with none left out or repeated where the two
  // replies meet.
  expect(inspect(document, [1, 2, 3, 4, 5, 6], true)).toMatchObject({ valid: true, errors: [] })
  const { units, warnings } = compile(skillId, document)
  expect(warnings).toEqual([])
  expect(units).toHaveLength(6)
})

// The middle column is the duration, which one kind leaves undefined. The last two are the
// headings that mark the first and the second half.
it.each([
  ['dual', '30', /^## 分镜图生成列表$/m, /^## 视频提示词基础列表$/m],
  ['dual', '45', /^## 分镜图生成列表$/m, /^## 视频提示词基础列表$/m],
  ['tarvik', undefined, /^## 阶段A总控$/m, /^## 阶段B按场次出稿\n\n第1镜$/m],
] as const)('%s, %s: two stages, each with its own half', (kind, scriptSplitStoryboardDuration, ofFirst, ofSecond) => {
  const { profile, first, later } = STAGED_PROFILES[kind]
  const request = { scriptSplitExecutionProfile: profile, scriptSplitStoryboardDuration }
  const opening = ask(NOVEL, { ...request, scriptSplitPhase: first })
  const rest = ask(NOVEL, { ...request, scriptSplitPhase: later, scriptSplitPriorOutput: opening })
  // One row for each heading, one column for each reply. The first heading may stand only in the
  // first reply and the second only in the second, so a stage that delivers both halves fails.
  expect([ofFirst, ofSecond].map((heading) => [opening, rest].map((half) => heading.test(half)))).toEqual([
    [true, false],
    [false, true],
  ])
})

test('a review with one finding, its repair, and the review after it; then a segment written anew', () => {
  const options = { scriptSplitStoryboardDuration: '30', scriptSplitStoryboardSegmentCount: 2 }
  const storyboard = ask(NOVEL, options)
  // The phase is passed twice, once as the name of the split phase and once as the phase of the
  // soft check, and the two must agree.
  const check = (phase: 'review' | 'repair' | 'verify', output: string, more: Partial<ScriptSplitContext> = {}) =>
    ask(NOVEL, {
      ...options,
      scriptSplitMode: 'skill-native',
      scriptSplitPhase: `storyboard-soft-${phase}`,
      scriptSplitSoftCheckPhase: phase,
      scriptSplitSoftCheckOutput: output,
      ...more,
    })
  const { status, issues } = parseStoryboardSemanticCheck(check('review', storyboard), NOVEL, storyboard)
  expect({ status, issues }).toMatchObject({ status: 'completed', issues: [{ category: 'continuity' }] })
  // The issues parsed from the review are handed on, because the repair looks up its shot by their
  // ids and cites them in its edit.
  const edits = check('repair', storyboard, { scriptSplitSoftCheckIssues: issues })
  const repaired = applyStoryboardSoftPatches(edits, storyboard, issues)
  // The repaired text now contains the repair mark, and a review that sees this mark reports no
  // finding.
  expect(parseStoryboardSemanticCheck(check('verify', repaired), NOVEL, repaired)).toMatchObject({
    status: 'completed',
    issues: [],
  })

  // The first block is skipped: the target below is video 2, and a rewrite that fell back to
  // number 1 would go unnoticed with the first.
  const [, segment] = splitStoryboardVideoBlocks(storyboard)
  const rewrite = (currentSegmentMarkdown = '') =>
    ask(NOVEL, {
      ...options,
      scriptSplitExecutionProfile: STAGED_PROFILES.focused.profile,
      scriptSplitPhase: 'storyboard-segment-repair',
      scriptSplitSegmentRepairTarget: {
        videoNumber: 2,
        currentSegmentMarkdown,
        segmentIssues: [],
        userInstruction: '',
      },
    })
  // Taking the mark out once must give back the very same block, which proves that a sound segment
  // is changed in one place only.
  expect(rewrite(segment?.block).replace('（示例重修）', '')).toBe(segment?.block)
  // The shots now count 02, 04, 04. This fault makes the sample write the whole segment anew, and
  // the result must still be one block that keeps its number 2.
  const broken = segment?.block.replace('镜头03', '镜头04')
  expect(splitStoryboardVideoBlocks(rewrite(broken))).toMatchObject([{ video: 2 }])
})

import type { ChapterParallelDocument } from '@shared/chapters/types'
import { shouldUseFocusedTwoStageRouting } from '@shared/storyboard/focused-plan'
import { buildStagedSkillCheckpoint, buildTarvikStageBCheckpoint, joinSections } from '@shared/storyboard/split-notices'
import { AUTO_STORYBOARD_SKILL_ID, STAGED_PROFILES, stagedSplitKindOf } from '@shared/storyboard/split-profiles'
import { runBatches } from './batches'
import { runFocused } from './focused'
import type { SplitPhases } from './types'
import { saveWholeDocument } from './whole-document'

// Skills that deliver in two stages: a storyboard with its prompts, and a director's control sheet with its scenes.

const TARVIK_STAGE_A_HEADING_PATTERN = /^[^\S\n]*#{1,6}\s*[【《]?阶段\s*A/im
const TARVIK_STAGE_B_HEADING_PATTERN = /^[^\S\n]*#{1,6}\s*[【《]?阶段\s*B/im

/** The control sheet is for the model; the author reads the scenes. */
function extractTarvikVisibleStageBOutput(output: string): string {
  const start = TARVIK_STAGE_B_HEADING_PATTERN.exec(output)?.index
  return start === undefined ? output : output.slice(start).trim()
}

const TWO_STAGES = {
  dual: {
    isFirstHalf: (output: string) => output.includes('## 分镜图生成列表') && !output.includes('## 视频提示词基础列表'),
    checkpointOf: buildStagedSkillCheckpoint,
    notice: '所选 Skill 的第一段已完成，正在按同一 Skill 继续生成剩余交付。',
    label: 'Skill 剩余交付',
    join: joinSections,
    visible: (output: string) => output,
  },
  tarvik: {
    isFirstHalf: (output: string) =>
      TARVIK_STAGE_A_HEADING_PATTERN.test(output) && !TARVIK_STAGE_B_HEADING_PATTERN.test(output),
    checkpointOf: buildTarvikStageBCheckpoint,
    notice: '青崖正在继续生成阶段B，完成后将直接显示阶段B。',
    label: '青崖阶段B',
    join: (_first: string, second: string) => second,
    visible: extractTarvikVisibleStageBOutput,
  },
}

async function runTwoStages(run: SplitPhases, kind: keyof typeof TWO_STAGES): Promise<ChapterParallelDocument> {
  const stages = TWO_STAGES[kind]
  const { profile, first, later } = STAGED_PROFILES[kind]
  const staged = { scriptSplitMode: 'skill-staged', scriptSplitExecutionProfile: profile } as const
  const opening = await run.ask({
    label: 'Skill 第一段',
    modelKey: run.modelKey,
    context: { ...staged, scriptSplitPhase: first },
  })
  if (!stages.isFirstHalf(opening.output)) return saveWholeDocument(run, stages.visible(opening.output), opening)

  run.documents.saveCheckpoint(stages.checkpointOf(opening.output), opening)
  run.message?.info(stages.notice)
  const rest = await run.ask({
    label: stages.label,
    modelKey: opening.modelKey,
    context: { ...staged, scriptSplitPhase: later, scriptSplitPriorOutput: opening.output },
  })
  return saveWholeDocument(run, stages.visible(stages.join(opening.output, rest.output)), rest)
}

async function runOnce(run: SplitPhases): Promise<ChapterParallelDocument> {
  const answer = await run.ask({
    label: 'Skill 执行',
    modelKey: run.modelKey,
    context: { scriptSplitMode: 'skill-native' },
  })
  return saveWholeDocument(run, answer.output, answer)
}

/** Carries a split out, in as many requests as its skill and its options need. Answers the finished document. */
export function runSplitPhases(run: SplitPhases): Promise<ChapterParallelDocument> {
  const { skill, options, message } = run
  if (options) {
    const route = shouldUseFocusedTwoStageRouting(options)
    if (route.useFocused) return runFocused(run, options)
    if (route.reason === 'simple-single-shot-fast-path') message?.info('简单单模块章已自动直通单次生成。')
    const isWhole = options.wuxiEnabled || skill.id === AUTO_STORYBOARD_SKILL_ID || options.sourceMode === 'screenplay'
    if (isWhole) return runOnce(run)
  }
  const kind = stagedSplitKindOf(skill.id)
  if (!kind || kind === 'focused') return runOnce(run)
  return kind === 'dual' || kind === 'tarvik' ? runTwoStages(run, kind) : runBatches(run, kind)
}

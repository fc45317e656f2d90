// Skills that deliver in two stages: a storyboard with its prompts, and a director's control sheet with its scenes.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { buildStagedSkillCheckpoint, buildTarvikStageBCheckpoint, joinSections } from '@shared/storyboard/split-notices'
import { STAGED_PROFILES } from '@shared/storyboard/split-profiles'
import type { SplitPhases } from './types'
import { saveWholeDocument } from './whole-document'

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

export async function runTwoStages(run: SplitPhases, kind: keyof typeof TWO_STAGES): Promise<ChapterParallelDocument> {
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

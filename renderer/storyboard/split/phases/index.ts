import type { ChapterParallelDocument } from '@shared/chapters/types'
import { shouldUseFocusedTwoStageRouting } from '@shared/storyboard/focused-plan'
import { AUTO_STORYBOARD_SKILL_ID, stagedSplitKindOf } from '@shared/storyboard/split-profiles'
import { runBatches } from './batches'
import { runFocused } from './focused'
import { runTwoStages } from './two-stages'
import type { SplitPhases } from './types'
import { saveWholeDocument } from './whole-document'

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

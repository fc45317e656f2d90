// Which of a storyboard's references the rewrite of one segment loads.
import { orderStoryboardRoutes } from './catalog'
import { MODULE_SIGNALS, WUXI_SIGNAL } from './module-signals'
import { parseStoryboardSegmentHeading } from './segment-blocks'
import { authorizedStoryboardRoutes } from './segment-plans'
import { STORYBOARD_CHECK_LIMIT } from './soft-check-report'
import type {
  StoryboardOptions,
  StoryboardSegmentPlan,
  StoryboardSegmentRepairScope,
  StoryboardSoftCheckIssue,
} from './types'

export interface ResolvedSegmentRepairScope extends StoryboardSegmentRepairScope {
  source: 'saved-plan' | 'inferred'
  /** What the options authorize but the repair does not load. */
  droppedWuxi: boolean
  droppedModulesCount: number
}

const MAX_ISSUES = 200
const MAX_INSTRUCTION_LENGTH = 4000
/** So few are cheaper to load than to choose among. */
const FEW_MODULES = 2

/** When the author parts or moves segments, their numbers change and their titles stay. */
function planFor(
  plans: readonly StoryboardSegmentPlan[] = [],
  segmentText: string,
  video: number,
): StoryboardSegmentPlan | undefined {
  const [heading = ''] = segmentText
    .trimStart()
    .replace(/^#+/, '')
    .split(/[\r\n]/, 1)
  const title = parseStoryboardSegmentHeading(heading)?.title
  const numbered = plans.find((plan) => plan.video === video)
  const titled = plans.filter((plan) => title && plan.title === title)
  return titled.length === 1 ? titled[0] : numbered
}

export function resolveStoryboardSegmentRepairScope(
  options: StoryboardOptions,
  segmentText: string,
  issues: readonly Pick<StoryboardSoftCheckIssue, 'message' | 'suggestion' | 'outputQuote'>[],
  userInstruction: string,
  savedPlans: readonly StoryboardSegmentPlan[] | undefined,
  video: number,
): ResolvedSegmentRepairScope {
  const authorized = authorizedStoryboardRoutes(options)
  const plan = planFor(savedPlans, segmentText, video)
  const evidence = [
    plan ? '' : segmentText.slice(0, STORYBOARD_CHECK_LIMIT),
    ...issues
      .slice(0, MAX_ISSUES)
      .flatMap(({ message, suggestion, outputQuote }) => [message, suggestion, outputQuote]),
    userInstruction.slice(0, MAX_INSTRUCTION_LENGTH),
  ].join('\n')

  const starting = plan?.modules ?? (authorized.length <= FEW_MODULES ? authorized : [])
  const modules = orderStoryboardRoutes(
    authorized.filter((id) => starting.includes(id) || evidence.includes(id) || MODULE_SIGNALS[id].test(evidence)),
  )
  const useWuxi = options.wuxiEnabled && (plan?.useWuxi === true || WUXI_SIGNAL.test(evidence))
  return {
    modules,
    useWuxi,
    source: plan ? 'saved-plan' : 'inferred',
    droppedWuxi: options.wuxiEnabled && !useWuxi,
    droppedModulesCount: authorized.length - modules.length,
  }
}

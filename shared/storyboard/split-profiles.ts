// A long split document is asked for in several requests. Its profile says in which phases.
import { asRecord, isRecord } from '@shared/values'
import type { StoryboardSoftCheckPhase } from './types'
import type { ScriptSplitProductionProfile } from './units/types'

export const SCRIPT_SPLIT_TASK = 'short-drama-script-split'

/** Opens the message of a long batch whose format is wrong: pages ask for it once more. */
export const BATCH_FORMAT_MARK = '[STORYBOARD_BATCH_FORMAT]'

export const AUTO_STORYBOARD_SKILL_ID = 'director-storyboard-short-drama'
export const FINE_STORYBOARD_SKILL_ID = 'fine-storyboard-v1'
export const THIRTY_SECOND_UNITS_SKILL_ID = 'brisa-emotion-director-30s-shotlist'

export const STORYBOARD_FOCUSED_EXECUTION_PROFILE = 'storyboard-focused-batched-v1'
export const STORYBOARD_FOCUSED_PLAN_PHASE = 'storyboard-focused-plan'
export const STORYBOARD_FOCUSED_BATCH_PHASE = 'storyboard-focused-batch'
export const STORYBOARD_SEGMENT_REPAIR_PHASE = 'storyboard-segment-repair'

/** Each profile with the phase of its first request and that of all later ones. */
export const STAGED_PROFILES = {
  focused: {
    profile: STORYBOARD_FOCUSED_EXECUTION_PROFILE,
    first: STORYBOARD_FOCUSED_PLAN_PHASE,
    later: STORYBOARD_FOCUSED_BATCH_PHASE,
  },
  dual: { profile: 'storyboard-dual-deliverable', first: 'storyboard-planning', later: 'storyboard-continuation' },
  tarvik: { profile: 'tarvik-auto-two-stage', first: 'tarvik-stage-a', later: 'tarvik-stage-b' },
  fenwei: { profile: 'fenwei-resumable-batches', first: 'fenwei-initial', later: 'fenwei-continuation' },
  fine: {
    profile: 'fine-storyboard-resumable-v1',
    first: 'fine-storyboard-initial',
    later: 'fine-storyboard-continuation',
  },
  shotlist: { profile: 'shotlist-resumable-v1', first: 'shotlist-initial', later: 'shotlist-continuation' },
} as const

export type StagedSplitKind = keyof typeof STAGED_PROFILES
type StagedProfile = (typeof STAGED_PROFILES)[StagedSplitKind]

export type ScriptSplitExecutionProfile = StagedProfile['profile'] | 'skill-native'
export type ScriptSplitPhase =
  | StagedProfile['first' | 'later']
  | typeof STORYBOARD_SEGMENT_REPAIR_PHASE
  | `storyboard-soft-${StoryboardSoftCheckPhase}`

interface KnownSplitSkill {
  /** How its document is cut into production units. */
  units: Exclude<ScriptSplitProductionProfile, 'skill-native-manual'>
  /** The skill's own way of delivering. Options of an automatic storyboard may choose another. */
  delivery: StagedSplitKind | 'one answer'
  isAutomatic?: boolean
  /** What lists call its documents, whatever name the skill bears. */
  label?: string
}

/** Every skill whose documents the studio can read. Those of any other are cut by hand. */
const KNOWN_SPLIT_SKILLS: Readonly<Record<string, KnownSplitSkill>> = {
  [AUTO_STORYBOARD_SKILL_ID]: {
    units: 'automatic-storyboard-segment-v1',
    delivery: 'dual',
    isAutomatic: true,
    label: '自动分镜',
  },
  'storyboard-shots': { units: 'video-table-row-v1', delivery: 'dual', isAutomatic: true, label: '自动分镜' },
  [FINE_STORYBOARD_SKILL_ID]: { units: 'fine-storyboard-segment-v1', delivery: 'fine', label: '精细分镜' },
  'industrial-shotlist-seedance-v1': { units: 'shotlist-segment-v1', delivery: 'shotlist', label: '工业镜头表' },
  'fenwei-fenjing': { units: 'fenwei-segment-v1', delivery: 'fenwei' },
  'tarvik-director': { units: 'stage-shot-block-v1', delivery: 'tarvik' },
  'fenwei-duanju-fenjing': { units: 'seedance-segment-v1', delivery: 'one answer' },
  'lumenfold-cinematic-shot-designer-zh-v3': { units: 'video-table-row-v1', delivery: 'one answer' },
  [THIRTY_SECOND_UNITS_SKILL_ID]: { units: 'wenxi-generation-unit-v1', delivery: 'one answer' },
  'brisa-emotion-director-15s-shotlist': { units: 'wenxi-generation-unit-v1', delivery: 'one answer' },
  'script-to-drama-prompt': { units: 'script-to-drama-segment-v1', delivery: 'one answer' },
}

export const knownSplitSkill = (skillId: string): KnownSplitSkill | undefined =>
  Object.hasOwn(KNOWN_SPLIT_SKILLS, skillId) ? KNOWN_SPLIT_SKILLS[skillId] : undefined

export const isAutomaticStoryboardSkillId = (skillId: unknown) =>
  typeof skillId === 'string' && knownSplitSkill(skillId)?.isAutomatic === true

/** Nothing when the skill delivers in one answer. */
export function stagedSplitKindOf(skillId: string): StagedSplitKind | undefined {
  const { delivery } = knownSplitSkill(skillId) ?? {}
  return delivery === 'one answer' ? undefined : delivery
}

const STAGED_KINDS = Object.keys(STAGED_PROFILES) as StagedSplitKind[]

/** Where a request stands in a staged run; nothing unless its profile and its phase belong together. */
export function resolveScriptSplitStage(context: unknown) {
  const { scriptSplitExecutionProfile: profile, scriptSplitPhase: phase } = asRecord(context)
  const kind = STAGED_KINDS.find((name) => STAGED_PROFILES[name].profile === profile)
  const step = kind && (['first', 'later'] as const).find((name) => STAGED_PROFILES[kind][name] === phase)
  return kind && step && { kind, step }
}

interface SplitRequest {
  task: string
  context?: unknown
}

function isInFocusedPhase({ task, context }: SplitRequest, phase: ScriptSplitPhase): boolean {
  const { scriptSplitExecutionProfile: profile, scriptSplitPhase } = asRecord(context)
  return task === SCRIPT_SPLIT_TASK && profile === STORYBOARD_FOCUSED_EXECUTION_PROFILE && scriptSplitPhase === phase
}

export function resolveStoryboardFocusedPhase(request: SplitRequest): 'plan' | 'batch' | undefined {
  if (isInFocusedPhase(request, STORYBOARD_FOCUSED_PLAN_PHASE)) return 'plan'
  return isInFocusedPhase(request, STORYBOARD_FOCUSED_BATCH_PHASE) ? 'batch' : undefined
}

export function isStoryboardSegmentRepairTask(request: SplitRequest): boolean {
  const target = asRecord(request.context).scriptSplitSegmentRepairTarget
  return isInFocusedPhase(request, STORYBOARD_SEGMENT_REPAIR_PHASE) && isRecord(target)
}

// Which skills of a project's catalogue a task gets.
import { isRangeReviewCacheTask, isScriptSplitTask } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { NOVEL_WORKFLOW_STAGE_IDS } from '@shared/outline/types'
import { isOneOf, recordList, scalarText, scalarTextList } from '@shared/values'
import { forcedSkillIds, normalizeSkillExecutionPolicy, requiredSkillIds } from './policy'
import { computeScore } from './score'
import type { SkillDefinition, SkillScoreBreakdown, SkillTask } from './types'

export const DEFAULT_MAX_SKILLS = 4
export const SHORT_DRAMA_SKILL_ID = 'short-drama-main'

export interface ScoredSkill {
  skill: SkillDefinition
  breakdown: SkillScoreBreakdown
}

/** Whether each skill is on for this task; nothing when the page sent no list of the project's skills. */
export function resolveEnabledSkillOverrides(
  catalogue: readonly SkillDefinition[],
  context: AiTaskContext,
): Map<string, boolean> | undefined {
  const entries = recordList(context.projectSkills)
  if (!entries.length) return undefined
  const stage = scalarText(context.stageId)
  const listed = new Map<string, boolean>()
  for (const { id, enabled, stageIds } of entries) {
    const bound = isOneOf(stage, NOVEL_WORKFLOW_STAGE_IDS) && Array.isArray(stageIds)
    listed.set(scalarText(id), enabled !== false && (!bound || scalarTextList(stageIds).includes(stage)))
  }
  return new Map(catalogue.map(({ id, manifest, enabled }) => [id, manifest.required || (listed.get(id) ?? enabled)]))
}

function policyAllowsCloudSkill(request: SkillTask, id: string): boolean {
  // A missing policy normalizes to "disabled" too, but only a written one shuts cloud skills out.
  if (request.skillExecutionPolicy?.mode === 'disabled') return false
  const policy = normalizeSkillExecutionPolicy(request.skillExecutionPolicy)
  return policy.mode !== 'auto' || (policy.allowedSkillIds?.includes(id) ?? true)
}

/** All mandatory skills, then the best of the others up to the cap. Equal scores keep the catalogue's order. */
function rankSkills(catalogue: readonly SkillDefinition[], request: SkillTask, maxSkills = 0): ScoredSkill[] {
  const forced = forcedSkillIds(request)
  const overrides = resolveEnabledSkillOverrides(catalogue, request.context)

  function isEligible(skill: SkillDefinition): boolean {
    if (forced.has(skill.id)) return true
    if (skill.manifest.invocationMode === 'explicit-only') return false
    if (skill.scope === 'cloud' && !policyAllowsCloudSkill(request, skill.id)) return false
    return overrides?.get(skill.id) ?? skill.enabled
  }

  const candidates = catalogue
    .filter(isEligible)
    .map((skill) => ({ skill, breakdown: computeScore(skill, request) }))
    .filter(({ breakdown }) => breakdown.total > 0)
    .sort((a, b) => b.breakdown.total - a.breakdown.total)
  const mandatory = candidates.filter(({ skill }) => skill.manifest.required || forced.has(skill.id))
  const optional = candidates.filter((candidate) => !mandatory.includes(candidate))
  const cap = maxSkills > 0 ? maxSkills : DEFAULT_MAX_SKILLS
  return [...mandatory, ...optional.slice(0, Math.max(0, cap - mandatory.length))]
}

/** The ranked skills; a script split and a range review follow one skill alone. */
export function selectSkills(
  catalogue: readonly SkillDefinition[],
  request: SkillTask,
  maxSkills?: number,
): ScoredSkill[] {
  const ranked = rankSkills(catalogue, request, maxSkills)
  const only = (id: string | undefined) => ranked.filter(({ skill }) => skill.id === id)
  if (isScriptSplitTask(request.task)) return only(requiredSkillIds(request)[0])
  if (!isRangeReviewCacheTask(request.task)) return ranked
  const standards = only(SHORT_DRAMA_SKILL_ID)
  if (!standards.length) throw new Error('深度审阅所需的 short-drama-main Skill 不可用，不能在缺少审阅标准时继续。')
  return standards
}

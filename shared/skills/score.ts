// How well a skill fits a task.
import type { AiTaskContext } from '@shared/ai/types'
import { clamp, scalarText } from '@shared/values'
import { matchNarrativeFunction } from './narrative'
import { forcedSkillIds } from './policy'
import { isSkillAllowedForProjectKind } from './project-kind'
import type { SkillDefinition, SkillScoreBreakdown, SkillTask } from './types'

const TRIGGER_KEYS = [
  'userPrompt',
  'chapterTitle',
  'chapterSummary',
  'quickAction',
  'projectGenre',
  'focusType',
] as const
const NARRATIVE_KEYS = ['chapterSummary', 'currentOutlineConflict', 'currentOutlineSummary'] as const

const POINTS = { forced: 100, task: 10, stage: 5, maxTriggers: 5, narrative: 3, wrongLength: -4, perPriority: 0.2 }

const NO_SCORE: SkillScoreBreakdown = { total: 0, task: 0, stage: 0, trigger: 0, narrative: 0, length: 0, priority: 0 }

/** Only a total above 0 makes the skill a candidate. */
export function computeScore(skill: SkillDefinition, request: SkillTask): SkillScoreBreakdown {
  const { manifest } = skill
  const { context } = request
  const forced = forcedSkillIds(request).has(skill.id)
  const namesTask = manifest.tasks.includes(request.task)
  const requiredElsewhere = manifest.required && manifest.tasks.length > 0 && !namesTask
  const keptOut = manifest.onlyFor?.includes(request.task) === false
  if (skill.compatibility === 'external-only') return NO_SCORE
  if (!forced && (requiredElsewhere || keptOut || !isSkillAllowedForProjectKind(skill, request))) return NO_SCORE

  const unnamedTask = forced ? POINTS.forced : 0
  const task = namesTask ? POINTS.task : unnamedTask
  const stage = manifest.stages.includes(scalarText(context.stageId)) ? POINTS.stage : 0
  const trigger = Math.min(POINTS.maxTriggers, countTriggers(skill, context))
  const narrative = suitsNarrative(skill, context) ? POINTS.narrative : 0
  const core = task + stage + trigger + narrative
  if (core === 0) return NO_SCORE

  const length = isForOtherLength(skill, context) ? POINTS.wrongLength : 0
  const priority = clamp(manifest.priority, 0, 10) * POINTS.perPriority
  return { total: core + length + priority, task, stage, trigger, narrative, length, priority }
}

function joinedText(context: AiTaskContext, keys: readonly (keyof AiTaskContext)[]): string {
  return keys.map((key) => scalarText(context[key])).join(' ')
}

function countTriggers({ manifest }: SkillDefinition, context: AiTaskContext): number {
  const text = joinedText(context, TRIGGER_KEYS).toLowerCase()
  return manifest.triggers.filter((trigger) => trigger.length >= 2 && text.includes(trigger.toLowerCase())).length
}

function suitsNarrative(skill: SkillDefinition, context: AiTaskContext): boolean {
  const { patterns, triggers } = matchNarrativeFunction(joinedText(context, NARRATIVE_KEYS))
  const identity = `${skill.id}\n${skill.description}`.toLowerCase()
  return (
    patterns.some((pattern) => identity.includes(pattern)) ||
    skill.manifest.triggers.some((trigger) => triggers.includes(trigger.toLowerCase()))
  )
}

function isForOtherLength({ id }: SkillDefinition, context: AiTaskContext): boolean {
  const length = scalarText(context.projectNovelLength)
  return (length === 'long' && /short/i.test(id)) || (length === 'short' && /long/i.test(id))
}

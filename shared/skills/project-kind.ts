// Keeps the craft of novels, short dramas and screenplays out of each other's prompts.
import { NOVEL_OPENING_TASKS } from '@shared/ai/task-kinds'
import { isScriptKind, type ReferenceWorkKind } from '@shared/reference-library/contract'
import { inferReferenceRoute } from '@shared/reference-library/route'
import { asText, trimmedText } from '@shared/values'
import type { SkillDefinition, SkillTask } from './types'

const NOVEL_WORKFLOW_TASKS = [
  ...NOVEL_OPENING_TASKS,
  'chapter-assistant',
  'chapter-first-draft',
  'chapter-memo',
  'chapter-audit',
  'chapter-repair',
]

const tasksOf = (skill: SkillDefinition) => skill.manifest.tasks.map((task) => task.toLowerCase())

export function isNovelWritingWorkflowSkill(skill: SkillDefinition): boolean {
  const polishes = skill.manifest.category === 'polish'
  return (
    /^novel-|story-long|story-short|humanizer/i.test(skill.id) ||
    /audience: novel-writers/i.test(skill.content) ||
    tasksOf(skill).some((task) => NOVEL_WORKFLOW_TASKS.includes(task) || (polishes && task.startsWith('chapter-')))
  )
}

function isShortDramaSkill(skill: SkillDefinition): boolean {
  return /short-drama/i.test(skill.id) || tasksOf(skill).some((task) => task.startsWith('short-drama-'))
}

function isScreenplaySkill(skill: SkillDefinition): boolean {
  return skill.manifest.family === 'screenplay' || /^screenplay-/i.test(skill.id)
}

/** A reference work is taken apart with the skills of its own kind, whatever the project is. */
function suitsReferenceWork(skill: SkillDefinition, workKind: ReferenceWorkKind): boolean {
  if (isShortDramaSkill(skill)) return isScriptKind(workKind)
  if (!isNovelWritingWorkflowSkill(skill)) return true
  if (isScriptKind(workKind)) return false
  return !(workKind === 'novel-long' ? /story-short/i : /story-long/i).test(skill.id)
}

export function isSkillAllowedForProjectKind(skill: SkillDefinition, { task, context }: SkillTask): boolean {
  if (task === 'reference-screenplay-deep-analyze') return suitsReferenceWork(skill, 'screenplay')
  if (task === 'reference-deconstruct') {
    const { sourceText, requestedWorkKind } = context
    return suitsReferenceWork(
      skill,
      inferReferenceRoute({ sourceText: asText(sourceText), requestedWorkKind }).workKind,
    )
  }

  const shortDramaTask = task.startsWith('short-drama-')
  const screenplayTask = task.startsWith('screenplay-')
  const shortDramaProject = trimmedText(context.projectKind).toLowerCase() === 'short-drama'
  if (isShortDramaSkill(skill)) return shortDramaProject || shortDramaTask
  if (isScreenplaySkill(skill)) return screenplayTask
  if (screenplayTask || shortDramaTask) return false
  return !(shortDramaProject && isNovelWritingWorkflowSkill(skill))
}

import { platformApi } from '@renderer/platform/api'
import type { NovelWorkflowStageId } from '@shared/outline/types'
import type { ProjectRecord, ProjectSkill } from '@shared/projects/types'
import type { SkillContextEntry } from '@shared/skills/types'
import { trimmedText } from '@shared/values'

const SKILL_CONTENT_LIMIT = 4000

type SkillOwner = Pick<ProjectRecord, 'id' | 'projectSkills'>

export function enabledProjectSkills(project: SkillOwner, stage?: NovelWorkflowStageId): ProjectSkill[] {
  return project.projectSkills.filter((skill) => skill.enabled && (!stage || skill.stageIds.includes(stage)))
}

/** The texts of the skills that the project has switched on. When the host cannot read them, the task goes without. */
export async function loadEnabledProjectSkillsContext(
  project: SkillOwner | null | undefined,
  stage?: NovelWorkflowStageId,
): Promise<SkillContextEntry[]> {
  if (!project) return []
  const enabledIds = new Set(enabledProjectSkills(project, stage).map(({ id }) => id))
  if (enabledIds.size === 0) return []

  const answer = await platformApi.getProjectSkillsContext(project.id)
  if (!answer.success || !Array.isArray(answer.skills)) return []
  return answer.skills
    .filter(({ id }) => enabledIds.has(id))
    .map((skill) => ({ ...skill, content: trimmedText(skill.content, SKILL_CONTENT_LIMIT) }))
}

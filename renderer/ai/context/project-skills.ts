import { platformApi } from '@renderer/platform/api'
import type { NovelWorkflowStageId } from '@shared/outline/types'
import type { ProjectRecord, ProjectSkill } from '@shared/projects/types'
import type { SkillContextEntry } from '@shared/skills/types'
import { trimmedText } from '@shared/values'

const SKILL_CONTENT_LIMIT = 4000
const LONG_NOVEL_SKILL_ID = 'story-long-write'
const SHORT_STORY_SKILL_ID = 'story-short-write'

type SkillOwner = Pick<ProjectRecord, 'id' | 'projectSkills'>

export function enabledProjectSkills(project: SkillOwner, stage?: NovelWorkflowStageId): ProjectSkill[] {
  return project.projectSkills.filter((skill) => skill.enabled && (!stage || skill.stageIds.includes(stage)))
}

/**
 * Which skills are on at this stage. The host mounts a skill that it is told nothing about by its default,
 * which is the craft of long novels: a short one swaps it, unless the project has chosen for itself.
 */
export function buildSkillSwitches(project: ProjectRecord, stage: NovelWorkflowStageId) {
  const enabled = enabledProjectSkills(project, stage)
  const chosen = project.projectSkills.map((skill) => ({ id: skill.id, enabled: enabled.includes(skill) }))
  const isShortNovel = project.projectKind === 'novel' && project.novelLength === 'short'
  if (!isShortNovel || chosen.some(({ id }) => id === SHORT_STORY_SKILL_ID)) return chosen
  return [{ id: SHORT_STORY_SKILL_ID, enabled: true }, { id: LONG_NOVEL_SKILL_ID, enabled: false }, ...chosen]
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

// The skills as the task runner sees them.
import type { SkillsPort } from '@main/ports/skills'
import { logError } from '@main/support/log-error'
import { buildSkillIndex, formatSkillUsageHint } from '@shared/skills/agent-blocks'
import { buildDraftSkillPreloadBlock } from '@shared/skills/draft-block'
import { requiredSkillIds } from '@shared/skills/policy'
import {
  assertRequiredSkillsAvailable,
  assertRequiredSkillsLoaded,
  assertScriptSplitUsesAuthorizedCloudSkill,
  buildRequiredSkillRules,
} from '@shared/skills/required'
import { type ScoredSkill, selectSkills } from '@shared/skills/selection'
import { collectActuallyUsedSkillIds, collectSkillKnowledgeIds } from '@shared/skills/tool-calls'
import type { PickedSkill, SkillTask } from '@shared/skills/types'
import { scalarText } from '@shared/values'
import { buildRequiredSkillAuthorityBlock } from './authority-block'
import { loadSkillReferences } from './package-files'
import { buildPromptInput } from './prompt-input'
import type { SkillRegistry } from './registry'
import { hasStoryboardSelectedReferences } from './resources'
import { createSkillUsageLog, type OpenWorkspaceDatabase } from './usage-log'

async function mount({ skill, breakdown }: ScoredSkill, request: SkillTask): Promise<PickedSkill> {
  return {
    id: skill.id,
    name: skill.name,
    content: skill.content,
    referenceContents: await loadSkillReferences(skill, request),
    availableReferenceCount: skill.referenceFiles.length,
    linkedReferenceCount: skill.linkedReferenceFiles.length,
    score: breakdown.total,
    scoreBreakdown: breakdown,
  }
}

export function createSkills(
  registry: SkillRegistry,
  database: OpenWorkspaceDatabase,
  syncCloudSkills?: () => Promise<unknown>,
): SkillsPort {
  const { recordSkillUsage, getRecentSkillUsage } = createSkillUsageLog(database)
  const skillsById = (projectId: string, ids: string[]) =>
    ids.flatMap((id) => registry.getSkillById(id, projectId) ?? [])

  return {
    async resolveTaskSkills(request, { maxSkills }) {
      const projectId = scalarText(request.context.projectId)
      // Offline, the skills that were last authorized still serve.
      if (requiredSkillIds(request).length > 0) await syncCloudSkills?.().catch(() => undefined)
      // The task goes on with the catalogue as it was.
      await registry.refreshRegistry(projectId).catch((error) => logError('[skills] refresh failed:', error))
      const catalogue = registry.getAllSkills(projectId)
      assertScriptSplitUsesAuthorizedCloudSkill(catalogue, request)
      const skills = await Promise.all(
        selectSkills(catalogue, request, maxSkills).map((entry) => mount(entry, request)),
      )
      return { projectId, skills }
    },
    buildPromptInput,

    requiredSkillIds,
    assertRequiredSkillsAvailable: (request, projectId) =>
      assertRequiredSkillsAvailable(registry.getAllSkills(projectId), request),
    assertRequiredSkillsLoaded,
    buildRequiredSkillRules,
    hasStoryboardSelectedReferences: (request, projectId) =>
      skillsById(projectId, requiredSkillIds(request)).some(hasStoryboardSelectedReferences),
    async buildRequiredSkillAuthorityBlock(request, projectId, onStoryboardContext) {
      const skills = skillsById(projectId, requiredSkillIds(request))
      return skills.length ? buildRequiredSkillAuthorityBlock(skills, request, { onStoryboardContext }) : ''
    },

    buildDraftSkillPreloadBlock,
    buildSkillIndex: (projectId, skillIds) => buildSkillIndex(skillsById(projectId, skillIds)),
    buildSkillUsageHint: async (projectId) => formatSkillUsageHint(await getRecentSkillUsage(projectId)),

    collectActuallyUsedSkillIds,
    collectSkillKnowledgeIds,
    recordSkillUsage,
  }
}

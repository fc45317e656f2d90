import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import type { AgentToolCall } from '@shared/ai/tools'
import type { AiTaskPayload, KnowledgeContext } from '@shared/ai/types'
import type { PickedSkill } from '@shared/skills/types'
import type { StoryboardContextDiagnostic } from '@shared/storyboard/routing/context-knowledge'

interface TaskSkills {
  projectId: string
  skills: PickedSkill[]
}

/** All that the task runner asks of the skills. A prompt block is the empty text when it has nothing to say. */
export interface SkillsPort {
  resolveTaskSkills(request: AiTaskPayload, handler: Pick<AiTaskHandler, 'maxSkills'>): Promise<TaskSkills>
  buildPromptInput(
    request: AiTaskPayload,
    skills: PickedSkill[],
    knowledge: KnowledgeContext | undefined,
    handler: Pick<AiTaskHandler, 'defaultCapabilities'>,
  ): PromptInput

  /** The ids that the request's policy requires. */
  requiredSkillIds(request: AiTaskPayload): string[]
  assertRequiredSkillsAvailable(request: AiTaskPayload, projectId: string): void
  assertRequiredSkillsLoaded(request: AiTaskPayload, toolCalls: AgentToolCall[], sent: string[]): void
  buildRequiredSkillRules(request: AiTaskPayload): string
  /** Whether a required skill has references that follow from the storyboard's options. */
  hasStoryboardSelectedReferences(request: AiTaskPayload, projectId: string): boolean
  /** Lays the request's required skills into the prompt, within the budget. */
  buildRequiredSkillAuthorityBlock(
    request: AiTaskPayload,
    projectId: string,
    onStoryboardContext?: (diagnostic: StoryboardContextDiagnostic) => void,
  ): Promise<string>

  buildDraftSkillPreloadBlock(skills: PickedSkill[], options: { requiredSkillIds: Set<string> }): { block: string }
  /** The index of these skills of the project's catalogue. */
  buildSkillIndex(projectId: string, skillIds: string[]): string
  /** Names the skills that the project's drafts loaded most often. */
  buildSkillUsageHint(projectId: string): Promise<string>

  collectActuallyUsedSkillIds(allIds: string[], preloadedIds: string[], toolCalls: AgentToolCall[]): string[]
  collectSkillKnowledgeIds(allIds: string[], preloadedIds: string[], toolCalls: AgentToolCall[]): string[]
  recordSkillUsage(projectId: string, task: string, toolCalls: AgentToolCall[]): Promise<void>
}

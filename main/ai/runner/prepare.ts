import { abortable } from '@shared/async/waits'
import { withoutStandIns } from '@shared/workspace/stand-ins'
import type { GetTaskHandler } from '../tasks/registry'
import type { PreparedTask, RunnerPorts, TaskRun } from './task-run'

/** Settles the model, the skills, the story's state and the prompt. A stop does not wait for any of them. */
export async function prepareTask(
  { model, knowledge, skills }: RunnerPorts,
  getTaskHandler: GetTaskHandler,
  run: TaskRun,
): Promise<PreparedTask> {
  const { request, signal, knowledgeContext } = run
  signal?.throwIfAborted()
  await abortable(model.prepareAiTaskModelRuntime(request), signal)
  const settings = model.normalizeSettings(request.settings)
  run.settings = settings
  model.validateSettings(settings)
  const handler = await getTaskHandler(request.task)

  const mounted = await abortable(skills.resolveTaskSkills(request, handler), signal)
  run.usedSkills = mounted.usedSkillIds
  skills.assertRequiredSkillsAvailable(request, mounted.projectId)

  await abortable(knowledge.enrichTaskContextForGeneration(request, settings, signal), signal)
  const retrieved = knowledgeContext?.usedKnowledge ?? []
  run.usedKnowledge = knowledge.mergeSkillReferenceKnowledge(retrieved, mounted.skills, request.context)
  model.log.logSelection(request.task, mounted.skills, retrieved)

  const input = skills.buildPromptInput(request, mounted.skills, knowledgeContext, handler)
  const prompt = handler.buildPrompt({ ...input, context: withoutStandIns(input.context) })
  const maxTokens = handler.resolveMaxTokens?.(input) ?? model.resolveMaxTokens(request)
  return { handler, settings, skills: mounted.skills, input, prompt, maxTokens }
}

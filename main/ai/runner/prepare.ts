import { constraintsOnLine } from '@shared/ai/constraint-lines'
import type { AiTaskContext, KnowledgeContext } from '@shared/ai/types'
import { abortable } from '@shared/async/waits'
import { CONSTRAINTS_ID } from '@shared/knowledge/constraints'
import { withoutStandIns } from '@shared/stand-ins/texts'
import type { GetTaskHandler } from '../tasks/registry'
import type { PreparedTask, RunnerPorts, TaskRun } from './task-run'

/** What an author says in a run is his own, also 待设定 as an answer. */
function toldContext(context: AiTaskContext): AiTaskContext {
  const { userPrompt, selectedText, recentMessages } = context
  return { ...withoutStandIns(context), userPrompt, selectedText, recentMessages }
}

/** No page can know how much of an author's constraints the line of this run holds. */
const contextOnLine = (context: AiTaskContext, contextWindow?: number): AiTaskContext => ({
  ...context,
  knowledgeDocuments: constraintsOnLine(context.knowledgeDocuments, contextWindow),
  projectConstraints: constraintsOnLine(context.projectConstraints, contextWindow),
})

function knowledgeOnLine(usedKnowledge: KnowledgeContext['usedKnowledge'], contextWindow?: number): KnowledgeContext {
  const fit = (snippet: string) => constraintsOnLine(snippet, contextWindow)
  return {
    usedKnowledge: usedKnowledge.map((item) =>
      item.documentId === CONSTRAINTS_ID ? { ...item, snippet: fit(item.snippet) } : item,
    ),
  }
}

/** Settles the model, the skills, the story's state and the prompt. A stop does not wait for any of them. */
export async function prepareTask(
  { model, knowledge, skills }: RunnerPorts,
  getTaskHandler: GetTaskHandler,
  run: TaskRun,
): Promise<PreparedTask> {
  const { request, signal } = run
  signal?.throwIfAborted()
  await abortable(model.prepareAiTaskModelRuntime(request), signal)
  const settings = model.normalizeSettings(request.settings)
  run.settings = settings
  model.validateSettings(settings)
  const handler = await getTaskHandler(request.task)

  const mounted = await abortable(skills.resolveTaskSkills(request, handler), signal)
  skills.assertRequiredSkillsAvailable(request, mounted.projectId)

  await abortable(knowledge.enrichTaskContextForGeneration(request, settings, signal), signal)
  model.log.logSelection(request.task, mounted.skills, run.knowledge)

  const { contextWindow } = settings.writingRuntime ?? {}
  const input = skills.buildPromptInput(request, mounted.skills, knowledgeOnLine(run.knowledge, contextWindow), handler)
  const prompt = handler.buildPrompt({
    ...input,
    contextWindow,
    context: contextOnLine(toldContext(input.context), contextWindow),
  })
  // Many an order has no room for what was found for it.
  const isTold = (text: string) => [prompt.system, prompt.user].some((part) => part.includes(text.trim()))
  const toldSkills = isTold(input.skillsBlock) ? mounted.skills : []
  run.usedSkills = toldSkills.map(({ id }) => id)
  run.knowledge = input.knowledgeContext?.usedKnowledge.filter(({ snippet }) => isTold(snippet)) ?? []
  run.usedKnowledge = knowledge.mergeSkillReferenceKnowledge(run.knowledge, toldSkills, request.context)
  const maxTokens = handler.resolveMaxTokens?.(input) ?? model.resolveMaxTokens(request)
  return { handler, settings, skills: mounted.skills, input, prompt, maxTokens }
}

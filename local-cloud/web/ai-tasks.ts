import { isAiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskPayload } from '@shared/ai/types'
import { asRecord, asText, finiteNumber, isRecord, type UnknownRecord } from '@shared/values'
import { whileAwaited } from './awaited-task'
import type { WebHandler } from './backend'

/**
 * The task as the host's own handler takes it, which builds the prompt itself. Nothing for a request whose prompt is all
 * that there is: one without a context, or an extraction that the page has prepared.
 */
export function handledTaskOf(fields: UnknownRecord): AiTaskPayload | undefined {
  const { task, context, clientKey, skillExecutionPolicy, disableTools } = fields
  if (!isAiTaskKind(task) || !isRecord(context) || disableTools === true) return undefined
  const { temperature, topP } = asRecord(fields.settings)
  const model = asText(fields.model)
  return {
    task,
    context,
    clientKey: asText(clientKey) || undefined,
    // The host checks it.
    skillExecutionPolicy: skillExecutionPolicy as AiTaskPayload['skillExecutionPolicy'],
    settings: {
      ...(model && { model, modelSelectionMode: 'manual' }),
      temperature: finiteNumber(temperature),
      topP: finiteNumber(topP),
      // A page ends what takes too long, and with its connection the work ends too.
      aiDeadlineMode: 'client-controlled',
    },
  }
}

/** The run's record concerns the whole page, which knows it by the project. */
export const withRunProject = <Report extends { meta?: { projectId?: string } }>(report: Report) => ({
  ...report,
  projectId: report.meta?.projectId,
})

export const runTask =
  (payload: AiTaskPayload): WebHandler =>
  async (request) => {
    const { answer, call } = request
    const { answer: reply } = await whileAwaited(request, (clientTaskId) =>
      call('generateAi', { ...payload, clientTaskId }),
    )
    await answer.json(withRunProject(reply))
  }

/** All phases of an opening. The host runs one at a time, and keeps no name for it. */
export const runSpiral: WebHandler = async ({ fields: { task: _, ...input }, answer, call, relay }) => {
  const cancel = () => void call('cancelSpiralBootstrap', undefined).catch(() => {})
  answer.signal.addEventListener('abort', cancel)
  await relay('spiralBootstrap', input).finally(() => answer.signal.removeEventListener('abort', cancel))
}

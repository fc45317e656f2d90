// Drives asset decomposition through its channel.
import type { DecompositionCommand, DecompositionResults, JobInput } from '@shared/decomposition/types'
import type { Studio } from './studio'

export async function command<Command extends DecompositionCommand>(studio: Studio, request: Command) {
  const answer = await studio.call('decomposition', request)
  if (!answer.success) throw new Error(answer.error)
  return answer.result as DecompositionResults[Command['operation']]
}

/** A job over these texts that does not stop for the registry. */
export function jobInput(texts: string[], model: JobInput['models']['reading']): JobInput {
  return {
    projectId: 'p1',
    projectTitle: '雾港来信',
    chapters: texts.map((text, index) => ({ id: `c${index + 1}`, title: `第${index + 1}章`, order: index + 1, text })),
    range: { start: 1, end: texts.length },
    extractionMode: 'full',
    models: { reading: model, integration: model },
    autoContinue: true,
  }
}

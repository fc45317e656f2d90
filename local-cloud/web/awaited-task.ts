import { randomUUID } from 'node:crypto'
import { asText } from '@shared/values'
import type { WebRequest } from './backend'

/** Runs a task of the host, under the page's name for it, and stops it when the page no longer waits for its answer. */
export async function whileAwaited<Answer>(
  { answer: { signal }, call, fields }: Pick<WebRequest, 'answer' | 'call' | 'fields'>,
  run: (clientTaskId: string) => Promise<Answer>,
): Promise<Answer> {
  const clientTaskId = asText(fields.clientTaskId) || randomUUID()
  const cancel = () => void call('cancelAiTask', clientTaskId).catch(() => {})
  signal.throwIfAborted()
  signal.addEventListener('abort', cancel)
  return run(clientTaskId).finally(() => signal.removeEventListener('abort', cancel))
}

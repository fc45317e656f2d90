import { randomUUID } from 'node:crypto'
import type { WebRequest } from './backend'

/** Runs a task of the host, and stops it when the page no longer waits for its answer. */
export async function whileAwaited<Answer>(
  { answer: { signal }, call }: Pick<WebRequest, 'answer' | 'call'>,
  run: (clientTaskId: string) => Promise<Answer>,
): Promise<Answer> {
  const clientTaskId = randomUUID()
  const cancel = () => void call('cancelAiTask', clientTaskId).catch(() => {})
  signal.throwIfAborted()
  signal.addEventListener('abort', cancel)
  return run(clientTaskId).finally(() => signal.removeEventListener('abort', cancel))
}

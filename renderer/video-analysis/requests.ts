import type { Envelope } from '@shared/channels/define'

export type PageMessages = Record<'success' | 'warning' | 'error', (text: string) => unknown>

/** Fails with the host's sentence, else with `failure`. */
export async function resultOf<Result>(request: Promise<Envelope<{ result: Result }>>, failure = ''): Promise<Result> {
  const answer = await request
  if (!answer.success) throw new Error(answer.error || failure)
  return answer.result
}

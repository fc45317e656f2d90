import type { Envelope } from '@shared/channels'

/** The result of an answer. A refusal fails with the host's sentence, else with `failure`. */
export async function resultOf<Result>(request: Promise<Envelope<{ result: Result }>>, failure = ''): Promise<Result> {
  const answer = await request
  if (!answer.success) throw new Error(answer.error || failure)
  return answer.result
}

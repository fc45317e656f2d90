import { scriptedCall } from '@shared/decomposition/scripted-answers'
import { asRecord } from '@shared/values'
import type { RecordedRequest } from '../recorder'
import { contentText, messagesOf } from './request'

/** The agents of asset decomposition get the answers of a test job, marked as samples. */
export function sampleDecompositionCalls({ body }: RecordedRequest) {
  const [system = '', task = ''] = messagesOf(asRecord(body.requestBody)).map(({ content }) => contentText(content))
  const call = scriptedCall(system, task, '示例')
  return call ? [call] : []
}

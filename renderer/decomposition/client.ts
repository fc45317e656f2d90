import { platformApi } from '@renderer/platform/api'
import type { DecompositionCommand, DecompositionResults } from '@shared/decomposition/types'

export type SendCommand = <Command extends DecompositionCommand>(
  command: Command,
) => Promise<DecompositionResults[Command['operation']]>

/** The host validates every command, and names what is wrong with it. */
export const sendDecomposition: SendCommand = async (command) => {
  const answer = await platformApi.decomposition(JSON.parse(JSON.stringify(command)))
  if (!answer.success) throw new Error(answer.error || '资产拆解操作失败')
  return answer.result as never
}

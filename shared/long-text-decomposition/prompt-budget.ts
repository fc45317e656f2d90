import { type ModelPrompt, PromptBudgetError } from './content-errors'

/** Whether the unit's model can take the prompt. The runtime knows what its request adds. */
export type PromptFits = (prompt: ModelPrompt) => boolean

export const promptLength = ({ system, user }: ModelPrompt) => system.length + user.length

/** Material is never shortened to fit: the caller splits it. */
export function checkBudget(prompt: ModelPrompt, maximum: number | undefined, chunkIds: string[]): ModelPrompt {
  if (maximum === undefined) return prompt
  if (!Number.isSafeInteger(maximum) || maximum < 1) throw new RangeError('maxInputCharacters 必须为正整数')
  if (promptLength(prompt) > maximum) throw new PromptBudgetError(promptLength(prompt), maximum, chunkIds)
  return prompt
}

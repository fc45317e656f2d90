import type { AiTaskContext } from '@shared/ai/types'
import { recordList, uniqueTrimmedList } from '@shared/values'

export const NORMAL_STATE = '正常'

/** The state knows a character by its name. An empty list stands for all characters. */
export function extractCharacterIds(context: AiTaskContext): string[] {
  return uniqueTrimmedList(recordList(context.characters).map(({ name }) => name))
}

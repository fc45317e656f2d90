import type { AiTaskContext } from '@shared/ai/types'
import { asList, recordList, uniqueTrimmedList } from '@shared/values'

export const NORMAL_STATE = '正常'

/** Whom a request tells of, or only names. The state knows a character by its name. An empty list stands for all characters. */
export const extractCharacterIds = ({ characters, characterNames }: AiTaskContext): string[] =>
  uniqueTrimmedList([...recordList(characters).map(({ name }) => name), ...asList(characterNames)])

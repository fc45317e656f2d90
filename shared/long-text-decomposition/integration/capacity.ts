import type { LongTextModelSnapshot } from '../model-snapshot'
import { requestOutputLimit } from '../output-budget'

export const SHORTEST_SUMMARY = 60
/** How many characters tell a chapter: the whole summary, or less of it in a book that is long for its model. */
export const SUMMARY_LENGTHS = [Number.POSITIVE_INFINITY, 200, 120, SHORTEST_SUMMARY]

/** The shortest summary with the title and number of its chapter, and a byte counts as a token. */
const TOKENS_PER_CHUNK = SHORTEST_SUMMARY * 3 + 170
/** The system text, the schema, the first quotes and the protocol. */
const FIXED_TOKENS = 20_000

/** Tested when a job is made, so that no book is read and paid for that could never be integrated. */
export function assertIntegrationCanFit(model: LongTextModelSnapshot, chunkCount: number): void {
  const room = (model.contextWindow ?? 0) - requestOutputLimit(model.maxOutputTokens) - FIXED_TOKENS
  if (chunkCount * TOKENS_PER_CHUNK > room) {
    throw new Error('模型窗口不足以容纳业务提示词、工具回执及完整输出，请选择更大窗口')
  }
}

import { describeMissingWindow } from '../../ai/token-estimate'
import type { LongTextModelSnapshot } from '../model-snapshot'
import { requestOutputLimit } from '../output-budget'

export const WINDOW_TOO_SMALL = '模型窗口不足以容纳业务提示词、工具回执及完整输出，请选择更大窗口'

/** How many characters tell a chapter that is asked about, and any other. */
export interface SummaryLengths {
  inFocus: number
  elsewhere: number
}

const WHOLE = Number.POSITIVE_INFINITY
const SHORTENED = [200, 120, 60]
export const SHORTEST_SUMMARIES: SummaryLengths = { inFocus: 60, elsewhere: 60 }
/** The whole summaries, or less of them in a book that is long for its model. */
export const SUMMARY_LENGTHS: readonly SummaryLengths[] = [WHOLE, ...SHORTENED].map((elsewhere) => ({
  inFocus: WHOLE,
  elsewhere,
}))
/** Then the titles of the others must do, where only some chapters are asked about. */
export const FOCUSED_SUMMARY_LENGTHS: readonly SummaryLengths[] = [
  ...SUMMARY_LENGTHS,
  ...[WHOLE, ...SHORTENED].map((inFocus) => ({ inFocus, elsewhere: 0 })),
]

/** The shortest summary with the title and number of its chapter. */
const TOKENS_PER_CHUNK = 140
/** The system text, the schema, the first quotes and the protocol. */
const FIXED_TOKENS = 10_000

/** Tested when a job is made, so that no book is read and paid for that could never be integrated. */
export function assertIntegrationCanFit(model: LongTextModelSnapshot, chunkCount: number): void {
  const needed = chunkCount * TOKENS_PER_CHUNK + FIXED_TOKENS + requestOutputLimit(model.maxOutputTokens)
  const { contextWindow = 0 } = model
  if (needed > contextWindow) throw new Error(`${WINDOW_TOO_SMALL}。${describeMissingWindow(needed, contextWindow)}`)
}

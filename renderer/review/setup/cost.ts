import type { ScopeChapter } from '@shared/ai/tasks/review'
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import type { ShortDramaReviewContextSnapshot } from '@shared/review/basis'
import { RANGE_SPECIALTIES } from '@shared/review/checks'
import { planChapterReviewGlobalChunks, type ReviewModel } from '@shared/review/range-chunks'

const CHANNELS = 3
/** In tokens: the standards, rules and forms in each request. */
const STANDARDS = 12_000

/** What a deep review will order. */
export function describeDeepReviewCost(
  line: ReviewModel,
  scope: readonly ScopeChapter[],
  basis: ShortDramaReviewContextSnapshot,
  warmsUp: boolean,
): string {
  const chunks = scope.length > 1 ? planChapterReviewGlobalChunks(line, scope, basis) : []
  const readings = RANGE_SPECIALTIES.length + Number(warmsUp)
  const syntheses = chunks.length > 1 ? RANGE_SPECIALTIES.length : 0
  const calls = scope.length * CHANNELS + chunks.length * readings + syntheses
  const texts = estimateJsonTokens(scope) * CHANNELS + estimateJsonTokens(chunks) * readings
  const tokens = texts + calls * (STANDARDS + estimateJsonTokens(basis))
  return `约 ${calls} 次 AI 调用，共发送约 ${Math.ceil(tokens / 10_000).toLocaleString('en-US')} 万 token`
}

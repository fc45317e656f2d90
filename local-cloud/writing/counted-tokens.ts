// The studio estimates tokens. Where the author's model takes more for the same text, its window holds less.
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import type { CloudModelEntry } from '@shared/cloud/types'
import type { UnknownRecord } from '@shared/values'
import type { Usage } from './completion'

/** A shorter request tells more of what a server adds to each than of how it counts. */
const LEAST_COMPARED = 4000
/** Beyond this somebody bills more tokens than there are. */
const MOST_FACTOR = 2

export function createTokenCount() {
  let factor = 1

  return {
    /** Takes the count of a single answer: those of a repeated request add up. */
    compare(request: UnknownRecord, { inputTokens }: Usage): void {
      const estimated = estimateJsonTokens(request)
      if (estimated < LEAST_COMPARED) return
      factor = Math.max(factor, Math.min(inputTokens / estimated, MOST_FACTOR))
    },
    /** The line with its window as the studio measures it. */
    asEstimated(line: CloudModelEntry): CloudModelEntry {
      const { writing } = line
      if (!writing?.contextWindow) return line
      return { ...line, writing: { ...writing, contextWindow: Math.floor(writing.contextWindow / factor) } }
    },
  }
}

import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import { createLargeWorkspace, type LibrarySize } from './large-workspace'

export interface NormalizingTimes {
  parseMs: number
  normalizeMs: number
}

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0
}

/** For the benchmark: normalizing a freshly parsed library, against parsing it. Medians of several rounds. */
export function measureNormalizing(size: Partial<LibrarySize> = {}, rounds = 9): NormalizingTimes {
  const json = JSON.stringify(createLargeWorkspace(size))
  const parsing: number[] = []
  const normalizing: number[] = []
  for (let round = 0; round < rounds; round++) {
    const start = performance.now()
    const stored: unknown = JSON.parse(json)
    const parsed = performance.now()
    normalizeWorkspacePayload(stored)
    parsing.push(parsed - start)
    normalizing.push(performance.now() - parsed)
  }
  return { parseMs: median(parsing), normalizeMs: median(normalizing) }
}

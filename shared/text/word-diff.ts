import { diffArrays } from 'diff'

const DEFAULT_DIFF_TIMEOUT_MS = 500
const DEFAULT_MAX_EDIT_LENGTH = 4000
/** A word of an alphabet, a run of white space, or any other single character: Chinese has no word gaps. */
const UNIT = /[\p{Script=Latin}\d]+|\s+|./gsu
const SENTENCE_END = /[。！？\n]/

export interface DiffSegment {
  kind: 'added' | 'removed' | 'unchanged'
  value: string
}

interface WordDiff {
  segments: DiffSegment[]
  addedCharacters: number
  removedCharacters: number
  changed: boolean
  /** The texts were too far apart to compare: the one counts as removed, the other as added. */
  simplified: boolean
}

export function buildWordDiff(
  source: string,
  revised: string,
  { timeoutMs = DEFAULT_DIFF_TIMEOUT_MS, maxEditLength = DEFAULT_MAX_EDIT_LENGTH } = {},
): WordDiff {
  const unitsOf = (text: string): string[] => text.match(UNIT) ?? []
  const changes = diffArrays(unitsOf(source), unitsOf(revised), { timeout: timeoutMs, maxEditLength })
  const all: DiffSegment[] = changes?.map(({ added, removed, value }) => ({
    kind: added ? 'added' : removed ? 'removed' : 'unchanged',
    value: value.join(''),
  })) ?? [
    { kind: 'removed', value: source },
    { kind: 'added', value: revised },
  ]
  const segments = all.filter(({ value }) => value)
  const count = (counted: DiffSegment['kind']) =>
    segments.reduce((sum, { kind, value }) => sum + (kind === counted ? value.length : 0), 0)
  const [addedCharacters, removedCharacters] = [count('added'), count('removed')]
  return {
    segments,
    addedCharacters,
    removedCharacters,
    changed: addedCharacters + removedCharacters > 0,
    simplified: !changes,
  }
}

/** Of the text that stayed, only what stands next to a change. */
export function aroundChanges(segments: readonly DiffSegment[], reach: number): DiffSegment[] {
  return segments.map((segment, index) => {
    const { kind, value } = segment
    const head = index > 0 ? value.slice(0, reach) : ''
    const tail = index < segments.length - 1 ? value.slice(-reach) : ''
    if (kind !== 'unchanged' || head.length + tail.length >= value.length) return segment
    return { kind, value: `${head}${head && tail ? '……\n……' : '……'}${tail}` }
  })
}

/** Two sentences share single characters by chance. Counting those as changed leaves both sentences readable. */
export function withWholePhrases(segments: readonly DiffSegment[]): DiffSegment[] {
  const joined: DiffSegment[] = []
  let [removed, added] = ['', '']
  function endChange(): void {
    joined.push({ kind: 'removed', value: removed }, { kind: 'added', value: added })
    removed = added = ''
  }
  for (const [index, { kind, value }] of segments.entries()) {
    const isBetweenChanges = index > 0 && index < segments.length - 1
    const isChance = isBetweenChanges && value.length <= 2 && !SENTENCE_END.test(value)
    if (kind === 'unchanged' && !isChance) {
      endChange()
      joined.push({ kind, value })
      continue
    }
    if (kind !== 'added') removed += value
    if (kind !== 'removed') added += value
  }
  endChange()
  return joined.filter(({ value }) => value)
}

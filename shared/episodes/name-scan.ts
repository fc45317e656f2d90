// Finds many names in running text at once.
import { isInsideWord, isWord } from '@shared/text/words'
import type { AssetKind } from './types'

/** The assets of one kind that share a name. */
export interface AssetNameEntry {
  kind: AssetKind
  ids: ReadonlySet<string>
}

export interface ScanOptions {
  /** Of names that overlap the longest is meant: within each kind, or among all, where 林晚的玉佩 doesn't show 林晚. */
  longestAmong?: 'each kind' | 'all kinds'
  /** Counts 云深 for 楚云深, which may now and then be a word of the text: only where a false hit costs nothing. */
  withShortNames?: boolean
}

export interface ScannedName extends AssetNameEntry {
  /** As the text has it once it is normalized. */
  name: string
  /** 云深 for 楚云深, and 艾米 for 艾米·约翰逊. */
  isShort: boolean
  /** 平安 and 云深 can be a part of a text like any other words, 艾米 and 佐藤 can't. */
  mayBeWord: boolean
}

interface NameNode {
  next: Map<string, NameNode>
  entries: ScannedName[]
}

interface Hit {
  entry: ScannedName
  start: number
  end: number
}

const MIN_SCANNED_NAME_LENGTH = 2
const LATIN_NAME = /^[a-z0-9][a-z0-9 _.-]*$/
const ASCII_WORD = /\w/
/** How a text speaks of somebody whose name is a word, such as 平安 or 明月. */
const PERSON_BEFORE = /[与跟对向让]$/
const PERSON_BEHIND = /^(?:[也又便却就才都忙正]|连忙|听了)?(?:[道说笑问答听看走站坐叫喊哭与跟把被对向让:]|[回点摇]头)/

function buildTree(names: readonly ScannedName[]): NameNode {
  const root: NameNode = { next: new Map(), entries: [] }
  for (const entry of names) {
    if (entry.name.length < MIN_SCANNED_NAME_LENGTH) continue
    let node = root
    for (const unit of entry.name.split('')) {
      const child = node.next.get(unit) ?? { next: new Map(), entries: [] }
      node.next.set(unit, child)
      node = child
    }
    node.entries.push(entry)
  }
  return root
}

function isMeant({ entry: { name, isShort, mayBeWord }, start, end }: Hit, text: string): boolean {
  // A Latin name only counts as a whole word.
  if (LATIN_NAME.test(name) && ASCII_WORD.test(text.charAt(start - 1) + text.charAt(end))) return false
  if (!isShort) return true
  const speaksOfPerson = () => PERSON_BEFORE.test(text.slice(0, start)) || PERSON_BEHIND.test(text.slice(end))
  return !isInsideWord(text, start) && (!mayBeWord || !isWord(name) || speaksOfPerson())
}

function hitsIn(text: string, root: NameNode): Hit[] {
  const hits: Hit[] = []
  for (let start = 0; start < text.length; start++) {
    let node = root.next.get(text.charAt(start))
    for (let end = start + 1; node; node = node.next.get(text.charAt(end++))) {
      for (const entry of node.entries) hits.push({ entry, start, end })
    }
  }
  return hits
}

/** Without the names that only stand in a longer one, or reach into it. */
function longestOf(hits: readonly Hit[], text: string, groupOf: (hit: Hit) => string): Hit[] {
  if (hits.length < 2) return [...hits]
  /** Which hit covers each place. The same place can have a name of several kinds. */
  const covers = new Map<string, Float64Array>()
  const longestFirst = hits.toSorted((a, b) => b.end - b.start - (a.end - a.start))
  const left = longestFirst.filter((hit) => {
    const { start, end } = hit
    const cover = covers.get(groupOf(hit)) ?? new Float64Array(text.length)
    covers.set(groupOf(hit), cover)
    const mark = start * text.length + end
    const range = cover.subarray(start, end)
    if (range.some((other) => other !== 0 && other !== mark)) return false
    range.fill(mark)
    return true
  })
  return left.sort((a, b) => a.start - b.start || a.end - b.end)
}

/** All names share one prefix tree, so the cost of a scan does not grow with the number of assets. */
export function createNameScanner(names: readonly ScannedName[]) {
  const root = buildTree(names)
  return (text: string, { longestAmong, withShortNames = false }: ScanOptions = {}): ScannedName[] => {
    const hits = hitsIn(text, root).filter((hit) => (withShortNames || !hit.entry.isShort) && isMeant(hit, text))
    const groupOf = ({ entry }: Hit) => (longestAmong === 'all kinds' ? '' : entry.kind)
    return longestOf(hits, text, groupOf).map(({ entry }) => entry)
  }
}

// Finds many names in running text at once.
import { beginsLikeName } from '@shared/characters/short-names'
import { isInsideWord, isWord, isWordByItself } from '@shared/text/words'
import type { AssetKind } from './types'

/** The assets of one kind that share a name. */
export interface AssetNameEntry {
  kind: AssetKind
  ids: ReadonlySet<string>
}

export interface ScanOptions {
  /** Of names that overlap the longest is meant: within each kind, or among all, where 林晚的玉佩 doesn't show 林晚. */
  longestAmong?: 'each kind' | 'all kinds'
  /** Counts 云深 for 楚云深, K and 七, which may now and then be words of the text: only where a false hit costs nothing. */
  withShortNames?: boolean
  /** Of people whose names may be words, only those of whom the text speaks as of people: no 清风 in 一阵清风吹过. */
  withoutWords?: boolean
}

export interface ScannedName extends AssetNameEntry {
  /** As the text has it once it is normalized. */
  name: string
  /** 云深 for 楚云深, and 艾米 for 艾米·约翰逊, but also the whole name of K and 零. */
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

const LATIN_NAME = /^[a-z0-9][a-z0-9 _.-]*$/
const ASCII_WORD = /\w/
/** How a text speaks of somebody whose name is a word, such as 平安 or 清风. */
const PERSON_BEFORE = /[与跟对向让]$/
const MOVES =
  '[道说笑问答听看走站坐叫喊哭与跟把被对向让:跪蹲躺跑端捧拎抱扶握抓拿提追]|递[给过上来]|[推关敲锁]上?[开了着]?[门窗]|接过'
const GESTURES =
  '[回点摇抬低扭垂转侧]过?头|[抬伸举挥拍招放松]手|[转起侧欠躬俯]身|皱[起着了]?眉|[睁闭抬]眼|咬[牙唇]|[沉叹]默?[了着]?气|沉默|愣|怔|开口|微微?一?笑'
const SHOWN =
  '[冷苦微]笑|倚|[凝注]视|盯|望[着向]|拔[剑刀]|放下|拿起|[飞纵]身|咳|目光|[眉眼泪]|身[穿着披]|立[在于]|的(?:手|脸|眼|目光|侧脸|背影)'
const WAYS = '[上后]前|后退|退[后下出到]|进[来门屋]|出[门去来]|冲[进出过上向]|离开|赶来|停下'
const PERSON_BEHIND = new RegExp(
  `^(?:[也又便却就才都忙正]|连忙|听了|[缓慢轻]{2}地?|忽然|突然|立刻|已经?)?(?:${MOVES}|${GESTURES}|${SHOWN}|${WAYS})`,
)

/** A single character, 小雨, and also 清风, which no dictionary has. */
export const isLikeWord = (name: string): boolean =>
  name.length === 1 || (name.length === 2 && (isWord(name) || !beginsLikeName(name)))

function buildTree(names: readonly ScannedName[]): NameNode {
  const root: NameNode = { next: new Map(), entries: [] }
  for (const entry of names) {
    // The things and places that one character names stand in any text.
    if (entry.name.length < 2 && entry.kind !== 'character') continue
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

function isMeant({ entry, start, end }: Hit, text: string, { withoutWords, withShortNames }: ScanOptions): boolean {
  const { kind, name, isShort, mayBeWord } = entry
  // A Latin name only counts as a whole word.
  if (LATIN_NAME.test(name) && ASCII_WORD.test(text.charAt(start - 1) + text.charAt(end))) return false
  const speaksOfPerson = () => PERSON_BEFORE.test(text.slice(0, start)) || PERSON_BEHIND.test(text.slice(end))
  if (withoutWords && kind === 'character' && isLikeWord(name) && !speaksOfPerson()) return false
  if (!isShort) return true
  const isPerson =
    name.length > 1
      ? !mayBeWord || !isWord(name) || speaksOfPerson()
      : LATIN_NAME.test(name) ||
        PERSON_BEHIND.test(text.slice(end)) ||
        (withShortNames === true && isWordByItself(text, start))
  return isPerson && !isInsideWord(text, start)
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
  return (text: string, options: ScanOptions = {}): ScannedName[] => {
    const { longestAmong, withShortNames } = options
    const hits = hitsIn(text, root).filter(
      (hit) => (withShortNames || !hit.entry.isShort) && isMeant(hit, text, options),
    )
    const groupOf = ({ entry }: Hit) => (longestAmong === 'all kinds' ? '' : entry.kind)
    return longestOf(hits, text, groupOf).map(({ entry }) => entry)
  }
}

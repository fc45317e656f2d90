// A book comes back from its author's word processor with chapters inserted, dropped, renamed and rewritten.
import { ownNameOf, uniquePairs } from '@shared/chapters/reimport'
import { countsThrough, unitNumberOf } from '@shared/outline/next-number'
import type { InVolume } from '@shared/outline/volumes'
import { listed } from '@shared/text/listed'
import type { UnitWords } from '@shared/text/unit-words'
import { findTwins } from './known-chapters'

interface Titled {
  id: string
  title: string
}

/** A chapter with its plain text. */
export interface TextChapter extends Titled {
  content: string
  /** The file has no heading, so its text may be more than a chapter. */
  isHeadless?: true
}

/** Imported id → held id, for the chapters that have the most in common. */
function matchByText(
  held: readonly TextChapter[],
  imported: readonly TextChapter[],
  found: ReturnType<typeof findTwins>,
): Map<string, string> {
  const matches = new Map<string, string>()
  const taken = new Set<string>()
  const [names, heldNames] = [imported, held].map(
    (chapters) => new Map(chapters.map((one) => [one.id, ownNameOf(one)])),
  )
  // Of a chapter that was cut in two, the part with its name is the chapter.
  const isNamesake = ({ id, home }: { id: string; home: string }) =>
    Number(!!names!.get(id) && names!.get(id) === heldNames!.get(home))
  const twins = found.filter(({ id }) => names!.has(id))
  for (const twin of twins.toSorted((a, b) => isNamesake(b) - isNamesake(a) || b.length - a.length)) {
    if (matches.has(twin.id) || taken.has(twin.home)) continue
    matches.set(twin.id, twin.home)
    taken.add(twin.home)
  }
  const standing = new Set(heldNames!.values())
  // Where no name tells, the first part is the chapter, unless the later one has nearly all of it.
  for (const [at, { id, home, length }] of twins.entries()) {
    const name = names!.get(id)
    if (matches.has(id) || (name && standing.has(name))) continue
    const later = twins.slice(at + 1).find((other) => other.home === home && matches.get(other.id) === home)
    if (!later || isNamesake(later) || later.length > length * 4) continue
    matches.delete(later.id)
    matches.set(id, home)
  }
  return matches
}

/** 当面对质 was 对质, but 灯塔 is no 旧伞. */
export function hasOtherName(one: Titled, other: Titled): boolean {
  const [name, known] = [ownNameOf(one), ownNameOf(other)]
  return !name.includes(known) && !known.includes(name)
}

/**
 * What is left, between the same neighbours: by its name there, or by its number, which has moved as theirs have. Where two
 * names differ, the number alone replaces no text.
 */
function matchByNeighbours(
  held: readonly TextChapter[],
  imported: readonly Titled[],
  matches: Map<string, string>,
): void {
  const places = new Map(held.map(({ id }, place) => [id, place]))
  const taken = new Set(matches.values())
  const placeOf = ({ id }: Titled) => places.get(matches.get(id) ?? '')
  const nextPlaces: (number | undefined)[] = []
  for (const chapter of imported.toReversed()) nextPlaces.unshift(placeOf(chapter) ?? nextPlaces[0])
  let before: { place: number; moved: number } = { place: -1, moved: 0 }
  for (const [at, chapter] of imported.entries()) {
    const number = unitNumberOf(chapter.title)
    const free = held.slice(before.place + 1, nextPlaces[at]).filter(({ id }) => !taken.has(id))
    const name = ownNameOf(chapter)
    const mayBe = (other: TextChapter) => !hasOtherName(chapter, other) || !other.content.trim()
    const twin =
      placeOf(chapter) === undefined &&
      (free.find((other) => name && ownNameOf(other) === name) ??
        free.find(
          (other) => number && (unitNumberOf(other.title) ?? Number.NaN) + before.moved === number && mayBe(other),
        ))
    if (twin) {
      matches.set(chapter.id, twin.id)
      taken.add(twin.id)
    }
    const place = placeOf(chapter)
    if (place === undefined) continue
    const moved = (number ?? 0) - (unitNumberOf(held[place]?.title ?? '') ?? 0)
    before = { place, moved }
  }
}

/** Before the known chapters, among them or behind them: -1, 0 or 1. Without any, all stand on the same side. */
function sidesOf(chapters: readonly Titled[], knownIds: ReadonlySet<string>): Map<string, number> {
  const isKnown = ({ id }: Titled) => knownIds.has(id)
  const [first, last] = [chapters.findIndex(isKnown), chapters.findLastIndex(isKnown)]
  return new Map(chapters.map(({ id }, place) => [id, Number(place > last) - Number(place < first)]))
}

/**
 * Imported id → id in the book, where the two have most chapters of one of them in common. Nothing for any other file: among
 * the next chapters of a book, 第30章 重逢 is not 第3章 重逢.
 */
export function matchRevision(
  held: readonly TextChapter[],
  arriving: readonly TextChapter[],
  twins = findTwins(held, arriving),
): Map<string, string> | undefined {
  const imported = arriving.filter(({ isHeadless }) => !isHeadless)
  const matches = matchByText(held, imported, twins)
  const knownByText = matches.size
  const written = held.filter(({ content }) => content.trim()).length
  const taken = new Set(matches.values())
  const [sides, heldSides] = [sidesOf(imported, new Set(matches.keys())), sidesOf(held, taken)]
  const free = held.filter(({ id }) => !taken.has(id))
  const unmatched = imported.filter(({ id }) => !matches.has(id))
  for (const [chapter, twin] of uniquePairs(unmatched, free, ownNameOf, ownNameOf)) {
    // Whoever revises some of his chapters, or writes on from them, may use a name again from elsewhere in the book.
    const side = heldSides.get(twin.id)
    if (side === 0 || side === sides.get(chapter.id)) matches.set(chapter.id, twin.id)
  }
  // Most of the file, or half of it or of the book by their texts.
  const half = Math.min(imported.length, written) / 2
  const isRevision = matches.size > imported.length / 2 || (knownByText > 0 && knownByText >= half)
  if (!isRevision || written === 0 || (imported.length === 1 && knownByText === 0)) return undefined
  matchByNeighbours(held, imported, matches)
  return matches
}

const listTitles = (chapters: readonly Titled[], counter: string) =>
  listed(
    chapters.map(({ title }) => `“${title}”`),
    counter,
  )

const nameOf = (title: string) => ownNameOf({ title })

/**
 * What the author should know before a revision is imported: the chapters that only the file or only the book has. Those
 * before and behind the chapters of the file were not left out of it, unless it has their text elsewhere.
 */
export function describeRevision(
  held: readonly Titled[],
  imported: readonly Titled[],
  matches: ReadonlyMap<string, string>,
  { unit, counter }: Pick<UnitWords, 'unit' | 'counter'>,
  twins: ReturnType<typeof findTwins> = [],
): string {
  const replaced = new Set(matches.values())
  const told = new Set(twins.map(({ home }) => home))
  const sides = sidesOf(held, replaced)
  const added = imported.filter(({ id }) => !matches.has(id))
  const left = held.filter(({ id }) => !replaced.has(id) && (sides.get(id) === 0 || told.has(id)))
  const isDoubled = [held, imported].every(countsThrough) && !countsThrough([...left, ...imported])
  const clash = isDoubled ? `；其余标题换成文件里的，${counter}数会有重复，请核对` : ''
  const titles = new Map(held.map(({ id, title }) => [id, title]))
  // Neither name nor number tells the author which is which.
  const moved = imported.flatMap((chapter) => {
    const title = titles.get(matches.get(chapter.id) ?? '')
    const isPlain = !title || [unitNumberOf, nameOf].some((read) => read(title) && read(title) === read(chapter.title))
    return isPlain ? [] : `“${chapter.title}”是书里的“${title}”`
  })
  return [
    `文件是书里正文的修订稿，认出了 ${matches.size} ${counter}。`,
    added.length > 0 && `${listTitles(added, counter)}在书里没有对应的${unit}，会按文件里的位置加入。`,
    moved.length > 0 && `按正文对应：${listed(moved, counter)}，请核对。`,
    left.length > 0 && `文件里没有${listTitles(left, counter)}，仍保留在原处${clash}。`,
  ]
    .filter(Boolean)
    .join('')
}

/** Who stood in the chapters before. The studio takes a new name for a change of the text until the card has it, too. */
export const describeVanished = (people: readonly { name: string }[]): string =>
  people.length > 0
    ? `文件里不再有${listed(
        people.map(({ name }) => `“${name}”`),
        '人',
      )}：如果只是改了名，请在角色图鉴里也改，否则已有的分镜、摘要等都会当作过期。`
    : ''

/** What was planned and not written gets the text of its number, which the titles don't tell. */
export const describePlanned = (filled: readonly Titled[], { counter }: Pick<UnitWords, 'counter'>): string =>
  filled.length > 0 ? `${listTitles(filled, counter)}只有计划，还没有写，会用上文件里对应的正文。` : ''

/** Whose new text tells something else, though a storyboard was paid for the old one. */
export const describeStoryboards = (replaced: readonly Titled[], { counter }: Pick<UnitWords, 'counter'>): string =>
  replaced.length > 0
    ? `${listTitles(replaced, counter)}已有分镜，正文会换成文件里内容不同的一${counter}；要两边都留着，请选“追加导入”。`
    : ''

/** With what takes their place, they have nothing but the number in common. */
export const describeOthers = (
  replaced: readonly (readonly [held: Titled, inFile: Titled])[],
  { counter }: Pick<UnitWords, 'counter'>,
): string =>
  replaced.length > 0
    ? `只有序号相同，内容不同：${listed(
        replaced.map(([held, inFile]) => `“${held.title}”会换成“${inFile.title}”`),
        counter,
      )}；要两边都留着，请选“追加导入”。`
    : ''

/**
 * What the author should know of the units that a revision has left out: they stay, and others may have their numbers now.
 * Those before and behind the units of the file were not left out.
 */
export function describeDropped(
  units: readonly (Titled & InVolume)[],
  idsInFile: readonly string[],
  { counter }: Pick<UnitWords, 'counter'>,
): string {
  const inFile = new Set(idsInFile)
  const isInFile = ({ id }: Titled) => inFile.has(id)
  const [first, last] = [units.findIndex(isInFile), units.findLastIndex(isInFile)]
  const placeOf = ({ title, volumeId }: Titled & InVolume) => `${volumeId}/${unitNumberOf(title)}`
  const taken = new Set(units.filter(isInFile).map(placeOf))
  const dropped = units.filter(
    (unit, at) =>
      !isInFile(unit) && unitNumberOf(unit.title) && ((at > first && at < last) || taken.has(placeOf(unit))),
  )
  if (dropped.length === 0) return ''
  return `文件里没有${listTitles(dropped, counter)}，仍保留在原处；${counter}数可能和别的重复，请核对。`
}

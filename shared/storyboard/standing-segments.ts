// A script was changed in part. Which segments of its storyboard stand, word for word?
import { readScriptLine } from '@shared/screenplay/script-line'
import { diffArrays } from 'diff'
import { extractShortDramaDialogueTurns } from './dialogue'
import { parseStoryboardPromptHeader } from './segment-header'
import { splitStoryboardVideoBlocks, twoDigits } from './segments'
import { linesOf, openingsOf, quotesSpeeches, readToldLines, tellsVerbatim, wordsOfLine } from './told-lines'

/** The former lines from … to and what stands there by now, start … end. Either may be empty. */
interface Change {
  from: number
  to: number
  start: number
  end: number
  isNewScene?: boolean
}

/** What has changed, scene by scene. */
function changesBetween(lines: readonly string[], written: readonly string[]): Change[] {
  const [before, now] = [lines, written].map((script) => script.map(wordsOfLine)) as [string[], string[]]
  const [openings, newOpenings] = [lines, written].map(openingsOf) as [number[], number[]]
  // Who speaks and is answered there above the first head goes on with a scene of the episode before.
  const above = written.slice(0, newOpenings[0] ?? 0).filter((line) => extractShortDramaDialogueTurns(line).length > 0)
  if (openings[0] === 0 && above.length > 1) newOpenings.unshift(0)
  const changes: Change[] = []
  let [at, present] = [0, 0]
  for (const { added, removed, count } of diffArrays(before, now)) {
    const last = changes.at(-1)
    const [gone, come] = [added ? 0 : count, removed ? 0 : count]
    if (added && last?.to === at) last.end += count
    else if (added || removed) changes.push({ from: at, to: at + gone, start: present, end: present + come })
    at += gone
    present += come
  }

  /** Of 甲乙甲乙 nobody can say which 甲乙 is new or gone. A whole scene is likelier than 乙甲. */
  function fromItsScene(change: Change, index: number): Change {
    const { from, to, start, end } = change
    if (from < to && start < end) return change
    const [script, places, first, last] = from < to ? [before, openings, from, to] : [now, newOpenings, start, end]
    const room = from - (changes[index - 1]?.to ?? 0)
    let by = 0
    while (by < room && !places.includes(first - by) && script[first - by - 1] === script[last - by - 1]) by++
    return places.includes(first - by) ? { from: from - by, to: to - by, start: start - by, end: end - by } : change
  }

  /** What one side has more of than the other is new, or gone. */
  function byScenes({ from, to, start, end }: Change): Change[] {
    const goesOn = to < lines.length && !openings.includes(to)
    const former = [from, ...openings.filter((place) => place >= from && place < to), to]
    const present = [start, ...newOpenings.filter((place) => place >= start && place < end), end]
    // A line stands where the head of a scene was.
    if (former.length > present.length && to - from === end - start) return [{ from, to, start, end }]
    const count = Math.max(former.length, present.length)
    for (const cuts of [former, present]) {
      const place = goesOn && cuts.length > 2 ? 1 : cuts.length - 1
      cuts.splice(place, 0, ...Array<number>(count - cuts.length).fill(cuts[place]!))
    }
    return former.slice(1).map((next, scene) => {
      const [first, behind] = [present[scene]!, present[scene + 1]!]
      const isWhole = behind === written.length || newOpenings.includes(behind)
      const isNewScene = former[scene] === next && newOpenings.includes(first) && isWhole
      return { from: former[scene]!, to: next, start: first, end: behind, isNewScene }
    })
  }

  /** As many lines as before stand for each other one by one. */
  function byLines(change: Change): Change[] {
    const { from, to, start, end } = change
    if (to - from !== end - start) return [change]
    return lines
      .slice(from, to)
      .map((_, at) => ({ from: from + at, to: from + at + 1, start: start + at, end: start + at + 1 }))
  }
  return changes.map(fromItsScene).flatMap(byScenes).flatMap(byLines)
}

interface ToldSegment {
  video: number
  /** The script has changed a line that it tells. */
  isOld: boolean
  /** The script has none of its lines any more. */
  isGone: boolean
  /** What the script told there, and what by now. */
  formerLines: string[]
  lines: string[]
  /** The places of these in the script, and of those that no other segment tells. */
  told: number[]
  own: number[]
}

interface ScriptChanges {
  segments: ToldSegment[]
  /** The heads of scenes that no segment can tell yet, or only at another place. */
  newScenes: string[]
  /** What the storyboard is of once this segment alone has been made anew, as in `output`, or taken out. */
  sourceWith(video: number, output?: string): string
}

/** What stands in a storyboard's script for a line that this segment was to tell, and has left out. */
const missedBy = (video: number) => `（视频${twoDigits(video)}还缺这一句）`

/** What a later script means for each segment. */
export function scriptChangesFor(storyboard: string, before: string, now: string): ScriptChanges {
  const [lines, written] = [linesOf(before), linesOf(now)]
  const blocks = splitStoryboardVideoBlocks(storyboard)
  const missing = new Map(blocks.map(({ video }, segment) => [missedBy(video), [segment]]))
  const texts = blocks.map(({ block }) => block)
  const { showersAt, tellersAt, ownersAt } = readToldLines(texts, lines, missing)
  const changes = changesBetween(lines, written)
  const wordsIn = (script: readonly string[], start: number, end: number) =>
    script.slice(start, end).map(wordsOfLine).join('\n')
  /** A scene that stands elsewhere by now is told as it was. */
  const movedFrom = ({ isNewScene, start, end }: Change) =>
    isNewScene
      ? changes.find(
          ({ from, to, ...rest }) =>
            rest.start === rest.end && wordsIn(lines, from, to) === wordsIn(written, start, end),
        )
      : undefined
  const moved = new Set(changes.flatMap((change) => movedFrom(change) ?? []))

  /** The former places in whose stead a changed stretch stands. A script may go on below the former head of its scene. */
  function placesOf({ from, to, end }: Change): number[] {
    const isBelow = end === 0 && to > from + 1 && openingsOf(lines).includes(from)
    return from === to ? [from - 0.5] : [...lines.keys()].slice(isBelow ? from + 1 : from, to)
  }
  const had = new Set(lines.map(wordsOfLine))
  /** The author has corrected the storyboard himself to what the script says by now. */
  function isFollowed({ from, to, start, end }: Change): boolean {
    const [formerPlace, place] = [lines[from], written[start]].map((line = '') => readScriptLine(line).heading?.place)
    if (formerPlace && place && lines[from]!.replace(formerPlace, () => place) === written[start])
      return tellersAt(from).every((at) => parseStoryboardPromptHeader(blocks[at]!.block).scene === place)
    const [gone, come] = [lines.slice(from, to), written.slice(start, end)]
    if (come.length === 0) return gone.every((line) => missing.has(line))
    const isTold = come.every((one) => !had.has(wordsOfLine(one)) && tellsVerbatim(storyboard, one))
    return isTold && !gone.some((line) => tellsVerbatim(storyboard, line))
  }
  const isTouched = (change: Change) => !change.isNewScene && !moved.has(change) && !isFollowed(change)
  const old = new Set(changes.filter(isTouched).flatMap(placesOf).flatMap(tellersAt))
  /** The former places in whose stead each line stands. */
  const stands: number[][] = []
  let at = 0
  for (const change of changes) {
    while (stands.length < change.start) stands.push([at++])
    const origin = movedFrom(change)
    for (let line = change.start; line < change.end; line++)
      stands.push(origin ? [origin.from + line - change.start] : change.isNewScene ? [] : placesOf(change))
    at = change.to
  }
  while (stands.length < written.length) stands.push([at++])

  const isStanding = (line: number) => stands[line]!.flatMap(tellersAt).some((teller) => !old.has(teller))
  const segments = blocks.map(({ video }, segment) => {
    const linesWith = (tellers: (place: number) => number[]) =>
      stands.flatMap((places, line) => (places.some((place) => tellers(place).includes(segment)) ? line : []))
    const [told, own] = [linesWith(tellersAt), linesWith(ownersAt)]
    const hadOwn = lines.some((_, place) => ownersAt(place).includes(segment))
    const left = hadOwn ? own : told.filter((line) => !isStanding(line))
    const isOld = old.has(segment)
    const isGone = isOld && left.length === 0 && linesWith(showersAt).length === 0
    const formerLines = lines.filter((_, place) => tellersAt(place).includes(segment))
    return { video, isOld, formerLines, lines: told.map((line) => written[line]!), told, own, isGone }
  })

  function sourceWith(renewed: number, output?: string): string {
    const segment = blocks.findIndex(({ video }) => video === renewed)
    const isLeftOut = (line: string) => output !== undefined && !quotesSpeeches(output, line)
    const text: string[] = []
    let next = 0
    for (const change of changes) {
      const { from, to, start, end } = change
      const isRenewed = !change.isNewScene && placesOf(change).some((place) => tellersAt(place).includes(segment))
      // What another segment may still tell stays beside that.
      const isLeft = (place: number) => !isRenewed || tellersAt(place).some((other) => other !== segment)
      const come = isRenewed ? written.slice(start, end) : []
      text.push(...lines.slice(next, from), ...come.map((line) => (isLeftOut(line) ? missedBy(renewed) : line)))
      text.push(...lines.slice(from, to).filter((_, line) => isLeft(from + line)))
      next = to
    }
    return [...text, ...lines.slice(next)].join('\n')
  }
  const newScenes = changes.flatMap(({ isNewScene, start }) => (isNewScene ? written[start]! : []))
  return { segments, newScenes, sourceWith }
}

/** Whether no scene is told by one segment that stands and another that doesn't. A new split cuts between scenes. */
export function standInScenes(storyboard: string, before: string, now: string): boolean {
  const openings = openingsOf(linesOf(now))
  const { segments } = scriptChangesFor(storyboard, before, now)
  const scenesOf = (isOld: boolean) =>
    segments
      .filter((segment) => segment.isOld === isOld)
      .flatMap(({ told }) => told.map((line) => openings.filter((opening) => opening <= line).length))
  const changed = new Set(scenesOf(true))
  return !scenesOf(false).some((scene) => changed.has(scene))
}

/** Segments without lines of their own are told apart from nobody who tells these as well. */
function isTied(one: ToldSegment, other: ToldSegment): boolean {
  const lines = one.own.length > 0 && other.own.length > 0 ? 'own' : 'told'
  return one[lines].some((line) => other[lines].includes(line))
}

/** All that tell the same lines as `first`, directly or through others. */
function tiedTo(first: ToldSegment, all: readonly ToldSegment[]): Set<ToldSegment> {
  const group = new Set([first])
  for (const one of group) for (const other of all) if (isTied(one, other)) group.add(other)
  return group
}

/** Whether nothing else stands between them. */
const areTogether = (places: readonly number[]) => places.at(-1)! - places[0]! < places.length

/**
 * A new storyboard of a script that has changed in part, with the former segments wherever the script is as it was: their
 * clips are paid for. With another count ordered, only where it cuts as before. Another episode keeps to itself what it tells
 * by now, `scriptThere`. `kept` are their numbers now, with those that `were` kept of a former one.
 */
export function withStandingSegments(
  storyboard: string,
  former: { storyboard: string; script: string; hasOtherCount?: boolean; scriptThere?: string },
  script: string,
  were: readonly number[] = [],
): { storyboard: string; kept: number[] } {
  const before = scriptChangesFor(former.storyboard, former.script, script).segments
  // Two episodes may have scenes of the same wording. One that stands here as a whole has been joined to this one.
  const isJoined = before.every(({ isOld }) => !isOld)
  const there =
    former.scriptThere === undefined || isJoined
      ? []
      : scriptChangesFor(former.storyboard, former.script, former.scriptThere).segments
  const isLeft = (at: number) => !before[at]!.isOld && there[at]?.isOld !== false
  const now = scriptChangesFor(storyboard, script, script).segments
  const formerBlocks = splitStoryboardVideoBlocks(former.storyboard)
  const blocks = splitStoryboardVideoBlocks(storyboard)
  /** What stands in the place of each new one, and before them all. */
  const texts = blocks.map(({ video, block }) => [{ block, isKept: were.includes(video) }])
  const first: (typeof texts)[number] = []
  const all = [...now, ...before.filter(({ isGone }) => !isGone)]
  const groups: Set<ToldSegment>[] = []
  for (const segment of all) if (!groups.some((group) => group.has(segment))) groups.push(tiedTo(segment, all))
  for (const group of groups) {
    const placesIn = (list: ToldSegment[]) => list.flatMap((one, at) => (group.has(one) ? at : []))
    const [held, places] = [placesIn(before), placesIn(now)]
    const told = held.flatMap((at) => before[at]!.told)
    const isTold = places.every((at) => now[at]!.own.every((line) => told.includes(line)))
    if (!isTold || !held.every(isLeft)) continue
    const standing = held.map((at) => ({ block: formerBlocks[at]!.block, isKept: true }))
    if (held.length === places.length) for (const [at, place] of places.entries()) texts[place] = [standing[at]!]
    else if (former.hasOtherCount) continue
    else if (places.length === 0 && before[held[0]!]!.own.length > 0) {
      // The new one has left out what was filmed, and the script still tells.
      const place = now.findLastIndex((one) => one.told.length > 0 && one.told[0]! < told[0]!)
      ;(texts[place] ?? first).push(...standing)
    } else if (held.length > 0 && places.length > 0 && areTogether(held) && areTogether(places))
      for (const place of places) texts[place] = place === places[0] ? standing : []
  }
  texts[0]?.unshift(...first)
  const kept: number[] = []
  let video = (blocks[0]?.video ?? 1) - 1
  const written = texts.map((parts) =>
    parts.map(({ block, isKept }) => {
      video++
      if (isKept) kept.push(video)
      return block.replace(/\d+/, twoDigits(video))
    }),
  )
  if (kept.length === 0) return { storyboard, kept }
  const whole = blocks.reduceRight((text, { offset, block }, at) => {
    const rest = text.slice(offset + block.length)
    const own = written[at]!.join('\n\n')
    return text.slice(0, offset) + own + (own ? rest : rest.trimStart())
  }, storyboard)
  return { storyboard: whole, kept }
}

// Where the written text tells of somebody or something: what is filled in last must not be invented against it.
import type { SqliteDatabase } from '@main/support/sqlite'
import { type CastMember, readCast } from '@main/workspace/cast'
import { IS_OF_BOOK, readStoredChapter } from '@main/workspace/chapters'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { chapterWithin, highestFirst, roomIn } from '@shared/ai/context-budget'
import { createTelling, TELLS, type Telling } from '@shared/ai/nearness'
import { lines } from '@shared/ai/prompt-layout'
import type { PassagesAsked } from '@shared/ai/tasks/common'
import { createPeopleReader, namesOfPeopleIn } from '@shared/episodes/people-in'
import { recordsTelling } from '@shared/story-state/prompt-text'
import type { StoryStateContext } from '@shared/story-state/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { createAsideTests, isNamedUnit } from '@shared/text/unit-names'
import { asRecord, clamp, finiteNumber, trimmedList, type UnknownRecord, uniqueTrimmedList } from '@shared/values'

/** In characters of a 128k window, some 2000 tokens. */
const ROOM = 1800
const LONGEST = 300
const HALF = LONGEST / 2
const MAX_NAMES = 6
const OWN_TEXT = 2000
/** On the smallest line. With less, no passage fits, and a card is made up against the text. */
const LEAST_ROOM = 900
/** Of each name: the first and the last chapter that have it, and those that have it most. */
const MAX_CHAPTERS = 8
/** He may be only spoken of in the first one. */
const FIRST_CHAPTERS = 2

/** Sorted by the database, all texts would be copied. */
const CHAPTERS = `WITH book AS MATERIALIZED (
    SELECT rowid AS row, id, row_number() OVER (ORDER BY sort_order, rowid) AS place
    FROM chapters WHERE project_id = :projectId)
  SELECT title, summary, content, place FROM book CROSS JOIN chapters ON chapters.rowid = row
  WHERE ${IS_OF_BOOK} AND (:until = '' OR place <= (SELECT place FROM book WHERE id = :until))`
/** The paragraphs of so many are read. */
const MAX_SEARCHED = 24
/** Whoever stands in more than two of these is about, and needs no introduction. */
const LATEST = 12

const roomOf = (contextWindow: number | undefined, characters: number): number =>
  Math.max(LEAST_ROOM, roomIn(contextWindow, characters))

interface StoredText {
  title: string
  content: string
  place: number
}

const toText = ({ title, content, place }: Row): StoredText => ({
  title: cellText(title),
  content: cellText(content),
  place: Number(place),
})

const paragraphsOf = (content: string) => trimmedList(getPlainTextFromEditorContent(content).split('\n'))

/** Its line tells which one of the chapter it is. */
interface Paragraph {
  line: number
  text: string
}

/** From each paragraph that names it on: the next ones say 他. Of a long one, what stands around the place. */
function passagesIn(paragraphs: readonly string[], placeIn: (text: string) => number | undefined) {
  const found: Paragraph[][] = []
  for (let line = 0; line < paragraphs.length; line++) {
    const first = paragraphs[line] ?? ''
    const place = placeIn(first)
    if (place === undefined) continue
    const start = clamp(place - HALF, 0, Math.max(0, first.length - LONGEST))
    const passage = [{ line, text: first.slice(start, start + LONGEST) }]
    let room = LONGEST - first.length
    for (let next = paragraphs[line + 1]; next !== undefined && next.length <= room; next = paragraphs[line + 1]) {
      room -= next.length
      passage.push({ line: ++line, text: next })
    }
    found.push(passage)
  }
  return found
}

/** The first one and the last, then inwards. */
const fromBothEnds = <Entry>(entries: readonly Entry[]): Entry[] =>
  entries.map((_, at) => entries.at(at % 2 === 0 ? at / 2 : -(at + 1) / 2)!)

/** What tells most comes first, then where a thing was left, and where it comes from. */
function mostLastAndFirst<Entry>(entries: readonly Entry[], rank: (entry: Entry) => number): Entry[] {
  const ranked = highestFirst(entries, rank)
  return [...new Set([...ranked.slice(0, 1), ...entries.slice(-1), ...entries.slice(0, 1), ...ranked])]
}

interface Passage {
  passage: Paragraph[]
  place: number
  title: string
}

/** The part of a long paragraph that tells most. */
function mostTelling(text: string, telling: Telling): { place: number; told: number } {
  const parts = Array.from({ length: Math.max(1, Math.ceil(text.length / HALF) - 1) }, (_, at) => {
    const start = at * HALF
    return { place: start + HALF, told: telling(text.slice(start, start + LONGEST)) }
  })
  return parts.reduce((best, part) => (part.told > best.told ? part : best))
}

/** Of each chapter that tells of what the plan speaks of, the passage that tells most. Of the `known` ones this is recorded. */
function passagesTelling(
  chapters: readonly StoredText[],
  telling: Telling,
  known: ReadonlySet<number | undefined>,
): Passage[] {
  const isKnown = ({ place }: { place: number }) => known.has(place)
  const others = chapters.filter((chapter) => !isKnown(chapter))
  const likeliest = highestFirst(others, ({ content }) => telling(content)).slice(0, MAX_SEARCHED)
  const recorded = fromBothEnds(chapters.filter(isKnown)).slice(0, MAX_SEARCHED)
  const found = [...recorded, ...likeliest].flatMap(({ content, ...chapter }) => {
    const paragraphs = paragraphsOf(content)
    const parts = paragraphs.map((text) => ({ text, ...mostTelling(text, telling) }))
    const [best] = highestFirst(parts, ({ told }) => told)
    const [passage] = passagesIn(paragraphs, (text) => (text === best?.text ? best.place : undefined))
    return passage && best && best.told >= TELLS ? [{ ...chapter, passage, told: best.told }] : []
  })
  const most = Math.max(0, ...found.map(({ told }) => told))
  return mostLastAndFirst(
    found.filter((one) => isKnown(one) || one.told > most / 2).sort((a, b) => a.place - b.place),
    ({ told }) => told,
  )
}

/** In the order of the book, as many as there is room for beside what is told anyway. */
function tellPassages(found: readonly Passage[][], characters: number, toldAnyway: string): string[] {
  const told = new Map<string, Paragraph & { place: number; title: string }>()
  let room = characters
  // Each name in its turn, so that one that stands everywhere leaves room for the others.
  for (let turn = 0; room > 0 && found.some((passages) => turn < passages.length); turn++) {
    for (const { passage, place, title } of found.flatMap((passages) => passages[turn] ?? [])) {
      // Two people of one scene have passages that overlap.
      const untold = passage.filter(({ line, text }) => !told.has(`${place}:${line}`) && !toldAnyway.includes(text))
      if (!untold.length) continue
      room -= untold.reduce((sum, { text }) => sum + text.length + 1, title.length + 2)
      if (room < 0) break
      for (const paragraph of untold) told.set(`${place}:${paragraph.line}`, { ...paragraph, place, title })
    }
  }
  return [...told.values()]
    .sort((a, b) => a.place - b.place || a.line - b.line)
    .map(({ place, line, title, text }) => (told.has(`${place}:${line - 1}`) ? text : `【${title}】${text}`))
}

/** What the author calls somebody since, or nobody calls who says 我, would tell as much as a name that one chapter has. */
function withPresentNames(
  texts: readonly string[],
  named: readonly CastMember[],
  narrator?: string,
): readonly string[] {
  const renamed = named.flatMap(({ name, formerNames }) => formerNames.map((former) => ({ name, former })))
  const called = renamed.reduce(
    (told, { name, former }) => told.map((text) => text.replaceAll(former, `${former} ${name}`)),
    texts,
  )
  const unnamed = named.filter(({ name }) => name === narrator || !called.some((text) => text.includes(name)))
  return called.map((text) => lines(text, ...unnamed.map(({ name }) => name)))
}

/**
 * `state` is what the chapters before have left, where the request is told it, `cards` whom it describes, and `quoted` the text
 * that it holds anyway.
 */
export function passagesAbout(
  db: SqliteDatabase,
  projectId: string,
  { names: asked = [], plan = '', chapterId, until = '', firstOnly = false }: PassagesAsked,
  contextWindow?: number,
  state?: StoryStateContext,
  cards: readonly string[] = [],
  quoted = '',
): string {
  const cast = readCast(db, projectId)

  const all = plan || asked.length > 0 ? statement(db, CHAPTERS).all({ projectId, until }) : []
  const { isNotice } = createAsideTests(all.map(({ title }) => cellText(title)))
  // Many a 后记 tells how the story went on.
  const rows = all.filter(({ title }) => isNamedUnit(cellText(title)) || !isNotice(cellText(title)))
  const chapters = rows.map(toText).sort((a, b) => a.place - b.place)

  function passagesNaming(name: string, choose: (naming: StoredText[], names: readonly string[]) => StoredText[]) {
    const names = [...new Set([name, ...namesOfPeopleIn(name, cast)])]
    const isMeant = createPeopleReader([{ id: name, name }])
    const isNamed = (text: string) =>
      names.some((called) => (called.length > 1 ? text.includes(called) : isMeant(text).length > 0))
    const placeIn = (text: string) =>
      isNamed(text) ? Math.max(0, ...names.map((called) => text.indexOf(called))) : undefined
    const naming = chapters.filter(({ content }) => names.some((called) => content.includes(called)))
    return choose(naming, names).flatMap(({ title, content, place }) =>
      passagesIn(paragraphsOf(content), placeIn).map((passage) => ({ passage, place, title })),
    )
  }

  function toldOfPlan() {
    const ids = new Set(createPeopleReader(cast)(plan))
    const named = cast.filter(({ id }) => ids.has(id))
    // Where the lead tells the story, only its summaries name him.
    const written = rows.flatMap(({ summary, content }) => [cellText(summary), cellText(content)])
    const texts = withPresentNames(written, named, state?.narrator)
    const spoken = lines(plan, ...namesOfPeopleIn(plan, cast))
    const telling = createTelling(spoken, texts)
    const { records, threads } = state
      ? recordsTelling(state, { telling, plan: spoken, cards }, roomOf(contextWindow, ROOM))
      : { records: [], threads: [] }
    const known = threads.flatMap(({ plantedChapter, clues }) => [
      plantedChapter,
      ...clues.map((clue) => finiteNumber(asRecord(clue).chapter)),
    ])
    const words = threads.map(({ description }) => description)
    const wider = words.length > 0 ? createTelling(lines(spoken, ...words), texts) : telling

    /** Of somebody who is seldom seen by now: where he came in, and where he was left. */
    function endsOf(naming: StoredText[]): StoredText[] {
      const latest = new Set(chapters.slice(-LATEST))
      const isAbout = naming.filter((chapter) => latest.has(chapter)).length > 2
      return isAbout ? [] : [...new Set([...naming.slice(0, 1), ...naming.slice(-1)])]
    }
    const people = named.filter(({ name }) => name !== state?.narrator)
    const ofPeople = people.flatMap(({ name }) => fromBothEnds(passagesNaming(name, endsOf)).slice(0, 2))
    return { records, passages: [passagesTelling(chapters, wider, new Set(known)), ofPeople] }
  }

  function passagesOf(name: string) {
    if (firstOnly) return passagesNaming(name, (naming) => naming.slice(0, FIRST_CHAPTERS))
    const passages = passagesNaming(name, (naming, names) => {
      const countIn = ({ content }: StoredText) =>
        names.reduce((sum, called) => sum + content.split(called).length - 1, 0)
      const told = new Set(mostLastAndFirst(naming, countIn).slice(0, MAX_CHAPTERS))
      return naming.filter((chapter) => told.has(chapter))
    })
    return fromBothEnds(passages)
  }

  const own = chapterId ? readStoredChapter(db, projectId, chapterId) : undefined
  const ownText = chapterWithin(getPlainTextFromEditorContent(own?.content), roomOf(contextWindow, OWN_TEXT))
  const { passages: ofPlan, records } = plan ? toldOfPlan() : { passages: [], records: [] }
  const found = [...ofPlan, ...uniqueTrimmedList(asked, { maxItems: MAX_NAMES }).map(passagesOf)]
  const passages = tellPassages(found, roomOf(contextWindow, ROOM), lines(quoted, ownText))
  return lines(...records, ...passages, ownText && `【${own?.title}】${ownText}`)
}

/** A card's quotations. Where the book doesn't have one, or no longer, the card outdoes it. */
export function notedQuotes(db: SqliteDatabase, projectId: string, quotes: readonly UnknownRecord[]) {
  const chapters = statement(db, CHAPTERS).all({ projectId, until: '' })
  const texts = chapters.map(({ content }) => getPlainTextFromEditorContent(content))
  return quotes.map((quote) => {
    // Some leave sentences out between two, and a scene may have another number by now.
    const phrases = cellText(quote.snippet).match(/\d*(?:\p{L}| (?=[a-z]))+/giu) ?? []
    const isInBook = texts.some((text) => phrases.every((phrase) => text.includes(phrase)))
    return isInBook ? quote : { ...quote, snippet: `${quote.snippet}（本作正文没有这句，与其他资料不符处不作数）` }
  })
}

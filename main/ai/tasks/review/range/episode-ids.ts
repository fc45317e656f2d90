// A model may name an episode by its title or its number, although it was shown an id.
import type { ScopeChapter } from '@shared/ai/tasks/review'
import { extractNumberedUnit, withDigits } from '@shared/text/unit-numbers'
import { isRecord, scalarText } from '@shared/values'

function createIdReader(chapters: readonly ScopeChapter[]) {
  const numbers = chapters.map(({ title }) => extractNumberedUnit(title, '集'))
  return (given: unknown): unknown => {
    const name = scalarText(given)
    if (chapters.some(({ chapterId }) => chapterId === name)) return name
    const number = /^\d+$/.test(name) ? Number(name) : extractNumberedUnit(name, '集')
    const titled = chapters.filter(({ title }) => title === name)
    const numbered = chapters.filter((_, index) => number !== undefined && numbers[index] === number)
    const [only, ...others] = titled.length > 0 ? titled : numbered
    return only && others.length === 0 ? only.chapterId : given
  }
}

/** Also without its unit: 1-3 */
const RANGE = /^第?\s*(\d+)\s*集?\s*[-–—~～至到]\s*第?\s*(\d+)\s*集?$/

/** 第1-3集 names three episodes. */
function inRange(given: unknown, chapters: readonly ScopeChapter[]): unknown[] {
  if (chapters.some(({ chapterId }) => chapterId === given)) return [given]
  const [, from, to] = RANGE.exec(withDigits(scalarText(given))) ?? []
  const isWithin = (number = 0) => number >= Number(from) && number <= Number(to)
  const named = chapters.filter(({ title }) => isWithin(extractNumberedUnit(title, '集')))
  return named.length > 0 ? named.map(({ chapterId }) => chapterId) : [given]
}

/** A reply with the ids of the episodes that it names in its `chapterId`, `chapterIds` and their like. */
export function withEpisodeIds(reply: unknown, chapters: readonly ScopeChapter[]): unknown {
  const readId = createIdReader(chapters)
  function read(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(read)
    if (!isRecord(value)) return value
    const members = Object.entries(value).map(([name, member]) => {
      if (!/chapterIds?$/i.test(name)) return [name, read(member)]
      const ids = [member].flat().flatMap((given) => inRange(given, chapters).map(readId))
      return [name, Array.isArray(member) ? ids : ids[0]]
    })
    return Object.fromEntries(members)
  }
  return read(reply)
}

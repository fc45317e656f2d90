// A model may name an episode by its title or its number, although it was shown an id.
import type { ScopeChapter } from '@shared/ai/tasks/review'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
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

/** A reply with the ids of the episodes that it names in its `chapterId`, `chapterIds` and their like. */
export function withEpisodeIds(reply: unknown, chapters: readonly ScopeChapter[]): unknown {
  const readId = createIdReader(chapters)
  function read(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(read)
    if (!isRecord(value)) return value
    const members = Object.entries(value).map(([name, member]) => {
      if (!/chapterIds?$/i.test(name)) return [name, read(member)]
      return [name, Array.isArray(member) ? member.map(readId) : readId(member)]
    })
    return Object.fromEntries(members)
  }
  return read(reply)
}

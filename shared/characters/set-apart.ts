import { isBorneByMany } from './found-names'
import { beginsLikeName } from './short-names'

interface Listed {
  name: string
  chapters: ReadonlySet<unknown>
}

const TELLING_CHAPTERS = 2

/**
 * Two whom the text names side by side in several chapters stay two people, also when one poses as the other later.
 * 黑衣人 and 鬼医 are no names: they may be anybody who has one.
 */
export function areSetApart(one: Listed, other: Listed): boolean {
  if (![one, other].every(({ name }) => beginsLikeName(name) && !isBorneByMany(name))) return false
  return [...one.chapters].filter((chapter) => other.chapters.has(chapter)).length >= TELLING_CHAPTERS
}

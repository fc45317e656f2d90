// A text begins with the title of its chapter, and the scenes of an episode bear its number. Whoever gives it another one
// has not written in it.
import { carryHeading, retitled } from '@shared/chapters/heading'
import { followNumber } from '@shared/outline/moved-numbers'
import {
  cleanEpisodeTitleBody,
  extractShortDramaEpisodeNumber,
  normalizeShortDramaEpisodeTitle,
} from '@shared/text/episode-titles'
import { hasScenesOf } from '@shared/text/scene-numbers'
import { asText, type UnknownRecord } from '@shared/values'

function carried(chapter: UnknownRecord, title: unknown, countsScenesAnew = false): UnknownRecord {
  const [former, next] = [asText(chapter.title), asText(title)]
  const { summary } = retitled({ title: former, summary: asText(chapter.summary) }, next)
  return { ...chapter, summary, content: carryHeading(asText(chapter.content), former, next, countsScenesAnew) }
}

/** The episode as it may have been under another number, if that alone differs: it moves with the others. */
export const underFormerNumber = (chapter: UnknownRecord, formerTitle: unknown): UnknownRecord[] => {
  const [former, title] = [asText(formerTitle), asText(chapter.title)]
  const isMoved = former !== title && followNumber(former, former, title) === title
  return isMoved ? underFormerTitle(chapter, former).map((each) => ({ ...each, title: former })) : []
}

/** The texts that the chapter may have had under its former title. */
export const underFormerTitle = (chapter: UnknownRecord, title: unknown): UnknownRecord[] =>
  chapter.title === title ? [] : [false, true].map((countsScenesAnew) => carried(chapter, title, countsScenesAnew))

type Sides = Record<'base' | 'own' | 'now', UnknownRecord>

/**
 * An episode's number and its name are changed apart: whoever inserts another one before it has not renamed it. Answers what
 * it was called, and is called here, with what the team alone has changed of the two. An episode that both sides have moved
 * has the team's number for now: nobody has written that, and what was added here moves it on afterwards.
 */
function withTeamsPart(sides: Sides): readonly [base: string, own: string] {
  const titles = [sides.base, sides.own, sides.now].map(({ title }) => asText(title)) as [string, string, string]
  const [base, own, now] = titles
  const [former, held, number] = titles.map(extractShortDramaEpisodeNumber)
  if (!former || !held || !number || own === base || now === base) return [base, own]
  const [formerName, ownName, name] = titles.map(cleanEpisodeTitleBody)
  const isRenamedHere = ownName !== formerName
  const isMovedHereAlone = held !== former && number === former
  return [
    isRenamedHere && name !== formerName ? normalizeShortDramaEpisodeTitle(base, number) : now,
    normalizeShortDramaEpisodeTitle(isRenamedHere ? own : now, isMovedHereAlone ? held : number),
  ]
}

/** All sides of a merge with their texts as they read under the title that will stand. */
export function underOneTitle(sides: Sides, isCounted: boolean): Sides {
  const { base, own, now } = sides
  const [former, held] = isCounted ? withTeamsPart(sides) : [asText(base.title), asText(own.title)]
  const title = now.title === former ? held : asText(now.title)
  const numberOf = (side: UnknownRecord) => extractShortDramaEpisodeNumber(asText(side.title)) ?? 0
  const moved = numberOf(now) === numberOf(base) ? own : now
  const countsScenesAnew = !hasScenesOf(asText(moved.content), numberOf(moved))
  const under = (side: UnknownRecord) => (side.title === title ? side : carried(side, title, countsScenesAnew))
  return { base: { ...under(base), title: former }, own: { ...under(own), title: held }, now: under(now) }
}

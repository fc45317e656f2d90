// A revision may list only what it has changed. What its draft still tells stays as it was settled before.
import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber, hasOwnName } from '@shared/text/episode-titles'
import { isRecord, isSameValue, recordList, scalarText, scalarTextList, type UnknownRecord } from '@shared/values'

type Settled = UnknownRecord | unknown[]

/** What a listed person, tie or episode is called. */
function namesOf(entry: UnknownRecord): string[] {
  const ends = scalarTextList([entry.fromName ?? entry.from ?? entry.source, entry.toName ?? entry.to ?? entry.target])
  const title = scalarText(entry.name ?? entry.characterName ?? entry.title ?? entry.episodeTitle)
  return ends.length === 2 ? ends : [cleanEpisodeTitleBody(title) || title]
}

const episodeNumberOf = ({ title, episodeTitle }: UnknownRecord) =>
  extractShortDramaEpisodeNumber(title ?? episodeTitle)

/** 林晚，女主 begins with 林晚, and 林晚的母亲 does not. Marks within a name may differ. */
export function beginsWithName(text: string, name: string): boolean {
  const letters = name.match(/[\p{L}\p{N}]/gu) ?? []
  const inOrder = letters.join('[^\\p{L}\\p{N}\n]*')
  return letters.length > 0 && new RegExp(`^${inOrder}(?![\\p{L}\\p{N}])`, 'u').test(text)
}

/** A draft tells of somebody where a line begins with the name alone: 老高的戏份并入陈默 tells that he is gone. */
function linesTelling(name: string, draft: string): string[] {
  const leadsLine = (line: string) => {
    const words = line.replaceAll('*', '').replace(/^[\s#>\-•|\d.、)）【]+/, '')
    const episode = cleanEpisodeTitleBody(words).replace(/^[\s|｜·、《「“]+/, '')
    const unlabelled = [words, words.replace(/^\S{1,8}?[：:]\s*/, ''), episode]
    return unlabelled.some((text) => beginsWithName(text, name))
  }
  return name === '' ? [] : draft.split('\n').filter(leadsLine)
}

/** Episodes move: one that the revision lists is known by its name under any number, but two may have the same name. */
function isEpisodeKept(settled: UnknownRecord, revised: UnknownRecord[], draft: string): boolean {
  const [name = ''] = namesOf(settled)
  if (revised.some((entry) => episodeNumberOf(entry) === undefined && namesOf(entry).includes(name))) return false
  const isUnnamed = (title: string) => !hasOwnName(title)
  const namesakes = revised.filter((entry) => {
    const [other = ''] = namesOf(entry)
    return other === name || isUnnamed(other) || isUnnamed(name)
  })
  const isListed = (entries: UnknownRecord[], number?: number) =>
    entries.some((entry) => episodeNumberOf(entry) === number)
  if (isListed(namesakes, episodeNumberOf(settled))) return false
  return linesTelling(name, draft).some((line) => {
    const number = extractShortDramaEpisodeNumber(line)
    if (number) return !isListed(namesakes, number)
    return namesakes.length === 0 && !isListed(revised, episodeNumberOf(settled))
  })
}

/** Whoever repeats what has not changed lists all there is. Of people the draft tells that, of their ties it may not. */
const isComplete = (settled: object, revised: object) =>
  Object.values(revised).some((value) => Object.values(settled).some((held) => isSameValue(held, value)))

function reviseList(settled: UnknownRecord[], revised: UnknownRecord[], draft: string, listed: string[]) {
  const keyOf = (entry: UnknownRecord) => namesOf(entry).join('\n')
  const changed = new Set(revised.map(keyOf))
  const isKept = (entry: UnknownRecord) => {
    if (episodeNumberOf(entry) !== undefined) return isEpisodeKept(entry, revised, draft)
    const names = namesOf(entry)
    if (changed.has(keyOf(entry)) || (names.length > 1 && isComplete(settled, revised))) return false
    return names.every((name) => listed.includes(name) || linesTelling(name, draft).length > 0)
  }
  return [...settled.filter(isKept), ...revised]
}

function reviseMember(settled: unknown, revised: unknown, draft: string, listed: string[]): unknown {
  if (recordList(settled).length > 0) return reviseList(recordList(settled), recordList(revised), draft, listed)
  if (!isRecord(settled) || !isRecord(revised)) return revised ?? settled
  const members = Object.entries(reviseSettled(settled, revised, draft))
  return Object.fromEntries(members.filter(([name]) => name in revised || !isComplete(settled, revised)))
}

export function reviseSettled(settled: Settled, revised: Settled, draft: string): Settled {
  if (Array.isArray(settled) || Array.isArray(revised)) return revised
  // Whoever is listed is still there, also where his line in the draft is a new one.
  const listed = Object.values(revised).flatMap((value) => recordList(value).flatMap(namesOf))
  const members = Object.entries(settled).map(([key, value]) => [key, reviseMember(value, revised[key], draft, listed)])
  return { ...revised, ...Object.fromEntries(members) }
}

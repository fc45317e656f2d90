// A revision may list only what it has changed. What its draft still tells stays as it was settled before.
import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber } from '@shared/chapters/episode-titles'
import { isRecord, recordList, scalarText, type UnknownRecord } from '@shared/values'

type Settled = UnknownRecord | unknown[]

/** What a listed person, tie or episode is called. */
function namesOf(entry: UnknownRecord): string[] {
  const ends = [entry.fromName ?? entry.from ?? entry.source, entry.toName ?? entry.to ?? entry.target].map(scalarText)
  const title = scalarText(entry.name ?? entry.characterName ?? entry.title ?? entry.episodeTitle)
  return ends.every(Boolean) ? ends : [cleanEpisodeTitleBody(title) || title]
}

function keyOf(entry: UnknownRecord): string {
  return String(extractShortDramaEpisodeNumber(entry.title ?? entry.episodeTitle) ?? namesOf(entry).join('\n'))
}

/** 林晚，女主 begins with 林晚, and 林晚的母亲 does not. */
export const beginsWithName = (text: string, name: string): boolean =>
  text.startsWith(name) && !/^[\p{L}\p{N}]/u.test(text.slice(name.length))

/** A draft tells of somebody where a line begins with the name alone: 老高的戏份并入陈默 tells that he is gone. */
function isTold(name: string, draft: string): boolean {
  const leadsLine = (line: string) => {
    const words = line.replaceAll('*', '').replace(/^[\s#>\-•|\d.、)）【]+/, '')
    const episode = cleanEpisodeTitleBody(words).replace(/^[\s|｜·、《「“]+/, '')
    const unlabelled = [words, words.replace(/^\S{1,8}?[：:]\s*/, ''), episode]
    return unlabelled.some((text) => beginsWithName(text, name))
  }
  return name !== '' && draft.split('\n').some(leadsLine)
}

function reviseList(settled: UnknownRecord[], revised: UnknownRecord[], draft: string): UnknownRecord[] {
  const changed = new Set(revised.map(keyOf))
  const isKept = (entry: UnknownRecord) =>
    !changed.has(keyOf(entry)) && namesOf(entry).every((name) => isTold(name, draft))
  return [...settled.filter(isKept), ...revised]
}

function reviseMember(settled: unknown, revised: unknown, draft: string): unknown {
  if (recordList(settled).length > 0) return reviseList(recordList(settled), recordList(revised), draft)
  return isRecord(settled) && isRecord(revised) ? reviseSettled(settled, revised, draft) : (revised ?? settled)
}

export function reviseSettled(settled: Settled, revised: Settled, draft: string): Settled {
  if (Array.isArray(settled) || Array.isArray(revised)) return revised
  const members = Object.entries(settled).map(([name, value]) => [name, reviseMember(value, revised[name], draft)])
  return { ...revised, ...Object.fromEntries(members) }
}

// Scripts in English have the name in capitals on a line of its own, and what is said below it. Whoever asks who speaks reads
// the lines here, where each speech is one: CLARA: (quietly) I can’t.
import { isForeign } from '@shared/text/language'
import { readSceneHeading } from './scene-heading'
import { isScriptFieldLabel } from './speaker'

interface SpokenLine {
  text: string
  /** As it stands, then over several lines. */
  written: string
  /** Of its first line, from 0. */
  at: number
}

/** THREE YEARS LATER and INSERT - A RING stand alone as well. */
const NAME_ALONE =
  /^(?=\p{Lu})(?![^(]*(?: [-–] |\b(?:LATER|EARLIER|BACK TO|(?:NEXT|THAT|SAME) (?:DAY|NIGHT|MORNING|EVENING))\b))[\p{Lu}\p{N} .'’#&/-]{1,40}(?<![. ])(?: *\([^()]{1,40}\)){0,3}:?$/u
const DIRECTION = /^\([^()]*\)$/

export function spokenLines(text: string): SpokenLine[] {
  const lines = text.split(/\r?\n/)
  const bare = lines.map((line) => line.trim().replaceAll('**', ''))
  const isOther = (line = '') => !line || isScriptFieldLabel(line.replace(/:$/, '')) || !!readSceneHeading(line)
  const isName = (line = '') => NAME_ALONE.test(line) && !isOther(line)
  const isSaid = (line = '') => !isOther(line) && !isName(line) && isForeign(line, 1)
  const names = new Set(bare.flatMap((line, at) => (isName(line) && isSaid(bare[at + 1]) ? at : [])))
  // Files that have no blank lines hold each speech in one.
  const areApart = [...names].filter((at) => !bare[at - 1]).length > names.size / 2
  const goesOn = (at: number) => areApart || [at, at - 1].some((place) => DIRECTION.test(bare[place] ?? ''))

  const read: SpokenLine[] = []
  for (let at = 0, end = 0; at < lines.length; at = end) {
    end = at + (names.has(at) ? 2 : 1)
    while (names.has(at) && !names.has(end) && !isOther(bare[end]) && goesOn(end)) end++
    const written = lines.slice(at, end).join('\n')
    const said = bare.slice(at + 1, end).join(' ')
    read.push({ at, written, text: said ? `${bare[at]?.replace(/:$/, '')}: ${said}` : written })
  }
  return read
}

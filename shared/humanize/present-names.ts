// Nobody pays for a new de-AI version because somebody is called otherwise by now.
import { patternOfNames, type Renamed, renamer, sourceMarkOf } from '@shared/chapters/source-mark'

const isIn = (text: string, name: string) => text.search(patternOfNames([name])) >= 0

/** Puts the chapter's names into the version; nothing where these are not all that it tells otherwise `now`. Plain texts. */
export function followerOfNames(
  from: string,
  now: string,
  renamed: Renamed,
): ((version: string) => string) | undefined {
  const followed: Renamed = renamed
    .map((names) => {
      // Who undoes a rewriting has a former name again.
      const name = names.find((one) => isIn(now, one)) ?? names[0]
      // An alias that the chapter still uses is no former name.
      const others = now.replace(patternOfNames([name]), '')
      return [name, ...names.filter((one) => one !== name && isIn(from, one) && !isIn(others, one))] as const
    })
    .filter(({ length }) => length > 1)
  const rename = renamer(followed)
  return followed.length > 0 && sourceMarkOf(rename(from)) === sourceMarkOf(now) ? rename : undefined
}

// Nobody pays for a new de-AI version because somebody is called otherwise by now.
import { type Renamed, renamer, sourceMarkOf } from '@shared/chapters/source-mark'

/** Puts the chapter's names into the version; nothing where these are not all that it tells otherwise `now`. Plain texts. */
export function followerOfNames(
  from: string,
  now: string,
  renamed: Renamed,
): ((version: string) => string) | undefined {
  const followed: Renamed = renamed
    .map((names) => {
      // Who undoes a rewriting has a former name again.
      const name = names.find((one) => now.includes(one)) ?? names[0]
      // An alias that the chapter still uses is no former name.
      const others = now.replaceAll(name, '')
      return [name, ...names.filter((one) => one !== name && from.includes(one) && !others.includes(one))] as const
    })
    .filter(({ length }) => length > 1)
  const rename = renamer(followed)
  return followed.length > 0 && sourceMarkOf(rename(from)) === sourceMarkOf(now) ? rename : undefined
}

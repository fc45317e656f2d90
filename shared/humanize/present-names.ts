// Nobody pays for a new de-AI version because somebody is called otherwise by now.
import { type Renamed, renamer, sourceMarkOf } from '@shared/chapters/source-mark'

/** Puts present names into the version; nothing where these are not all that its chapter tells otherwise `now`. Plain texts. */
export function followerOfNames(
  from: string,
  now: string,
  renamed: Renamed,
): ((version: string) => string) | undefined {
  const followed: Renamed = renamed
    .map(([name, ...former]) => {
      // An alias that the chapter still uses is no former name.
      const others = now.replaceAll(name, '')
      return [name, ...former.filter((one) => from.includes(one) && !others.includes(one))] as const
    })
    .filter(({ length }) => length > 1)
  const rename = renamer(followed)
  return followed.length > 0 && sourceMarkOf(rename(from)) === sourceMarkOf(now) ? rename : undefined
}

// Nobody pays for a new de-AI version because somebody is called otherwise by now.
import { type Renamed, renamer, sourceMarkOf } from '@shared/chapters/source-mark'

interface Version {
  text: string
  /** What the chapter said when it was made. */
  from: string
}

/** The version with the names that the chapter has `now`; nothing where these are not all that has changed. Plain texts. */
export function versionWithPresentNames({ text, from }: Version, now: string, renamed: Renamed): string | undefined {
  // An alias that the chapter still uses is no former name.
  const isLeft = (name: string) => from.includes(name) && !now.includes(name)
  const followed: Renamed = renamed
    .map(([name, ...former]) => [name, ...former.filter(isLeft)] as const)
    .filter(({ length }) => length > 1)
  const rename = renamer(followed)
  return followed.length > 0 && sourceMarkOf(rename(from)) === sourceMarkOf(now) ? rename(text) : undefined
}

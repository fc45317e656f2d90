import { bareFileName, findMarkedEpisodeNumber } from '@shared/reference-library/episode-numbers'

/** Resolutions and picture sizes that stand in file names. */
const COMMON_VIDEO_TECHNICAL_NUMBERS: ReadonlySet<number> = new Set([
  240, 360, 480, 540, 720, 1080, 1440, 2160, 3840, 4096,
])

/** 4K, 60fps and the like. Such a name would file a whole season as one episode. */
const TECHNICAL_WORDS = /(?<![a-z\d])(?:\d+(?:k|fps|bit)|[hx]\.?26[45]|mp4)(?![a-z\d])/gi

const isYear = (number: number) => number >= 1900 && number <= 2099

/** Up to four digits by themselves may as well be a resolution or a year. */
function episodeNumberOf(digits = ''): number | undefined {
  const number = Number(digits)
  return number > 0 && !COMMON_VIDEO_TECHNICAL_NUMBERS.has(number) && !isYear(number) ? number : undefined
}

export function extractEpisodeNumberFromVideoFileName(fileName: string): number | undefined {
  const name = bareFileName(fileName)
  const marked = findMarkedEpisodeNumber(name)
  if (marked) return marked
  if (/^0*\d{1,4}$/.test(name)) return episodeNumberOf(name)
  const pieces = (name.replace(TECHNICAL_WORDS, ' ').match(/\d{1,4}/g) ?? []).filter(episodeNumberOf)
  return episodeNumberOf(pieces.findLast((piece) => /^0\d/.test(piece)) ?? pieces.at(-1))
}

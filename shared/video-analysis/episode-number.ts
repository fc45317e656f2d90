import { toAsciiDigits } from '@shared/text/unit-numbers'

/** Resolutions and picture sizes that stand in file names. */
export const COMMON_VIDEO_TECHNICAL_NUMBERS: ReadonlySet<number> = new Set([
  240, 360, 480, 540, 720, 1080, 1440, 2160, 3840, 4096,
])

const afterMark = (mark: string) => new RegExp(`(?:^|[^a-z\\d])${mark}[\\s._-]*(\\d+)`, 'i')
const EXPLICIT_NUMBERS = [/第\s*(\d+)\s*集/, ...['episode', 'ep', 'e'].map(afterMark)]

/** 1 to 9999; undefined for anything else. */
function episodeNumberOf(digits = ''): number | undefined {
  const number = Number(digits)
  return number >= 1 && number <= 9999 ? number : undefined
}

const isYear = (number: number) => number >= 1900 && number <= 2099

/** A bare number, which may as well be a resolution or a year. */
function plainNumberOf(digits: string): number | undefined {
  const number = episodeNumberOf(digits)
  return number && !COMMON_VIDEO_TECHNICAL_NUMBERS.has(number) && !isYear(number) ? number : undefined
}

export function extractEpisodeNumberFromVideoFileName(fileName: string): number | undefined {
  const name = toAsciiDigits(fileName)
    .replace(/^.*[/\\]/s, '')
    .replace(/\.[a-z\d]{1,8}$/i, '')
    .trim()
  for (const pattern of EXPLICIT_NUMBERS) {
    const number = episodeNumberOf(pattern.exec(name)?.[1])
    if (number) return number
  }
  if (/^0*\d{1,4}$/.test(name)) return plainNumberOf(name)
  const pieces = (name.match(/\d{1,4}/g) ?? []).filter(plainNumberOf)
  return plainNumberOf(pieces.findLast((piece) => /^0\d/.test(piece)) ?? pieces.at(-1) ?? '')
}

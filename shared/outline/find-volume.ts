import type { ProjectKind } from '@shared/projects/types'
import { volumeNameOf } from '@shared/text/headings'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import type { OutlineVolume } from './types'
import { formatVolumeLabel } from './volumes'

const NUMBERED = new RegExp(`^(?:第(${NUMBER})[卷组]|[卷组](${NUMBER}))`)

function numberIn(key: string): number | undefined {
  const [, number, afterUnit = ''] = NUMBERED.exec(key) ?? []
  return parseUnitNumberToken(number ?? afterUnit)
}

/** The number that a volume's title has itself: 3 for 第三卷：潮落. */
export const volumeNumberOf = (title: string): number | undefined => numberIn(normalizeLookupKey(title))

/** The volume that somebody calls 第31卷, 31, 第三十一卷：潮落 or 潮落. None where two could be meant. */
export function findVolume<Volume extends Pick<OutlineVolume, 'title'>>(
  volumes: readonly Volume[],
  name: string,
  kind: ProjectKind,
): Volume | undefined {
  const key = normalizeLookupKey(name)
  if (!key) return undefined
  const bareKeyOf = (title: string) => normalizeLookupKey(volumeNameOf(title, kind))
  const bareKey = bareKeyOf(name)
  const number = numberIn(key) ?? parseUnitNumberToken(key.replace(/[卷组]$/, ''))
  function only(isMeant: (title: string, position: number) => boolean): Volume | undefined {
    const [match, ...others] = volumes.filter(({ title }, position) => isMeant(title, position))
    return others.length === 0 ? match : undefined
  }
  return (
    only((title, position) =>
      [title, formatVolumeLabel({ title }, position, 'formal', kind)].map(normalizeLookupKey).includes(key),
    ) ??
    only((title) => bareKey !== '' && bareKeyOf(title) === bareKey) ??
    // A volume's own number comes before its place: a prologue may stand before 第一卷.
    only((title) => number !== undefined && numberIn(normalizeLookupKey(title)) === number) ??
    only((title, position) => position + 1 === number && !numberIn(normalizeLookupKey(title)))
  )
}

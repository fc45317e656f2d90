import { volumeNumberOf } from '@shared/outline/find-volume'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { volumeNameOf } from '@shared/text/headings'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { findUnitTitles, readUnitTitle } from '@shared/text/unit-titles'

/**
 * Whether a request names an item of the plan: by its number, alone or in a range, or by its volume's number or name. Of
 * 第二卷第5章, both must hold.
 */
export function createAskedTest(request: string, volumes: readonly OutlineVolume[] = [], kind: ProjectKind = 'novel') {
  const units = findUnitTitles(request)
  const number = extractNumberedUnit(request, kind === 'short-drama' ? '组' : '卷')
  const asked = volumes.filter(({ title }, place) => {
    const name = volumeNameOf(title, kind)
    return (volumeNumberOf(title) ?? place + 1) === number || (name.length > 1 && request.includes(name))
  })
  return ({ title, volumeId }: Pick<OutlineItem, 'title' | 'volumeId'>): boolean => {
    const { unit, number: first = 0, last = first } = readUnitTitle(title) ?? {}
    const isNamed = units.some(
      (named) => named.unit === unit && first <= (named.last ?? named.number) && named.number <= last,
    )
    const isInVolume = asked.some(({ id }) => id === volumeId)
    return (isNamed || units.length === 0) && (isInVolume || (isNamed && asked.length === 0))
  }
}

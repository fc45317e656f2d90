import { characterFacts, distinctNames } from '@shared/assets/namesakes'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** The options of a select, in the order of their labels. */
export const labelledOptions = <Value extends string>(labels: Readonly<Record<Value, string>>) =>
  Object.entries<string>(labels).map(([value, label]) => ({ value, label }))

/** The options of a select that offers records. */
export function namedOptions<Named extends { id: string; name: string; role?: string; assetCode?: string }>(
  records: readonly Named[],
  factsOf: (record: Named) => readonly (string | undefined)[] = characterFacts,
) {
  const names = distinctNames(records, factsOf)
  return records.map(({ id, name }, at) => ({ value: id, label: names[at] ?? name }))
}

/** The options of a select that offers chapters. Every volume may have its own 尾声. */
export function chapterOptions(
  chapters: readonly { id: string; title: string }[],
  { chapters: held, outlineVolumes }: Pick<ProjectWorkspace, 'chapters' | 'outlineVolumes'>,
) {
  const volumes = new Map(outlineVolumes.map(({ id, title }) => [id, title]))
  const places = new Map(held.map(({ id, volumeId }) => [id, volumes.get(volumeId)]))
  return namedOptions(
    chapters.map(({ id, title }) => ({ id, name: title || '未命名章节' })),
    ({ id }) => [places.get(id)],
  )
}

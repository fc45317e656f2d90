import { nameOfRecord, textsIn } from '@shared/changes/record-texts'
import type { ContestedField } from '@shared/changes/types'
import { valueAt } from '@shared/changes/value-at'
import type { OverwrittenText, Works } from '@shared/workspace/types'

/** A copy of the document keeps it. */
const isKeptAsCopy = ([, , list, , field]: readonly string[]) =>
  list === 'chapterParallelDocuments' && field === 'content'

/** Of the contested fields what others have written, and what neither stands in `merged` nor was `known` to this page. */
export function overwrittenTexts(
  contested: readonly ContestedField[],
  merged: Works,
  known: readonly Works[],
): OverwrittenText[] {
  return contested.flatMap(({ path, now }) => {
    const [root, projectId] = path
    if (root !== 'workspaces' || !projectId || isKeptAsCopy(path)) return []
    const field = path.at(-1)
    const others = new Set([merged, ...known].flatMap((works) => textsIn(valueAt(works, path), field)))
    const name = nameOfRecord(valueAt(merged, path.slice(0, 4)))
    const texts = textsIn(now, field).filter((text) => !others.has(text))
    return texts.map((text) => ({ projectId, name, text }))
  })
}

import { asRecord, asText } from '@shared/values'
import type { OverwrittenText, Works } from '@shared/workspace/types'
import { nameOfRecord, textsIn } from './record-texts'
import type { ContestedField } from './types'
import { valueAt } from './value-at'

/** The record that the field belongs to, and its project. Those outside the workspaces stand in lists of their own. */
function ownerOf(works: Works, [root = '', id = '', ...rest]: readonly string[]) {
  const record = valueAt(works, [root, id, ...(root === 'workspaces' ? rest.slice(0, 2) : [])])
  const projectId = root === 'workspaces' || root === 'projects' ? id : asText(asRecord(record).projectId)
  return { record, projectId }
}

/** Of the contested fields what others have written, unless it stands in the `merged` record or was `known` to the writer. */
export function overwrittenTexts(
  contested: readonly ContestedField[],
  merged: Works,
  known: readonly Works[],
): OverwrittenText[] {
  return contested.flatMap(({ path, now }) => {
    const { record, projectId } = ownerOf(merged, path)
    if (!projectId) return []
    const field = path.at(-1)
    const kept = new Set([...textsIn(record), ...known.flatMap((works) => textsIn(valueAt(works, path), field))])
    const texts = textsIn(now, field).filter((text) => !kept.has(text))
    return texts.map((text) => ({ projectId, name: nameOfRecord(record), text }))
  })
}

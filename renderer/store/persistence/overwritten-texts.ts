import { nameOfRecord, textsIn } from '@shared/changes/record-texts'
import type { ContestedField } from '@shared/changes/types'
import { valueAt } from '@shared/changes/value-at'
import { asRecord, asText } from '@shared/values'
import type { OverwrittenText, Works } from '@shared/workspace/types'

/** The record that the field belongs to, and its project. Those outside the workspaces stand in lists of their own. */
function ownerOf(works: Works, [root = '', id = '', ...rest]: readonly string[]) {
  const record = valueAt(works, [root, id, ...(root === 'workspaces' ? rest.slice(0, 2) : [])])
  const projectId = root === 'workspaces' || root === 'projects' ? id : asText(asRecord(record).projectId)
  return { record, projectId }
}

/** Of the contested fields what others have written, unless it stands in the `merged` record or was `known` to this page. */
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

// What a stored row keeps against a writer that changed it without knowing everything.
import type { SqliteDatabase } from '@main/support/sqlite'
import { columnOf, pictureFieldsOf } from '@shared/images/file-fields'
import type { ImageEntityType } from '@shared/images/types'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { parseJson, uniqueTrimmedList } from '@shared/values'
import { pendingAssetKey } from '../handoff/pending'
import {
  imageEntityKey,
  protectCharacter,
  protectPropItem,
  protectSceneFamily,
  protectSceneLocation,
  type RecordProtector,
  type RemovedImages,
  withOwnedCopies,
} from '../image-protection'
import { characterCodec } from '../rows/characters'
import { type Codec, cellText, type Row } from '../rows/codec'
import { propItemCodec } from '../rows/props'
import { sceneFamilyCodec, sceneLocationCodec, withIdentityKey } from '../rows/scenes'
import { selectRow } from '../rows/statements'
import { TABLES, type Table } from '../rows/tables'

/**
 * One context serves all rows of a plan, so guards only read it. What they decide goes into
 * `patch`, of which planChange then writes the columns that still differ from the stored row.
 */
export interface GuardContext {
  db: SqliteDatabase
  pendingAssets: ReadonlySet<string>
  removedImages: RemovedImages
  /** The writer has seen every stored image. */
  isCurrent?: boolean
  /**
   * No guard reads this. planChange uses it to join JSON cells with the stored ones before the
   * guards run, so they meet the joined values.
   */
  isBehind?: boolean
}

/** `patch` holds the columns that the writer changed; a guard alters it. `row` is the writer's whole row. */
type Guard = (change: { patch: Row; row: Row; stored: Row }, context: GuardContext) => void

const keepText: Guard = ({ patch, stored }) => {
  // An undefined `content` means that the writer left the text alone. One that counts no
  // characters goes on to the check against the stored text.
  if (patch.content === undefined || getChapterCharacterCount(cellText(patch.content)) > 0) return
  if (getChapterCharacterCount(cellText(stored.content)) === 0) return
  delete patch.content
  // A blank de-AI text goes the same way as the blank body, while one with text is still written.
  if (!patch.humanized_content) delete patch.humanized_content
}

/** It belongs to the de-AI version that was written with it. A page may have renewed that since. */
const keepHumanizedSource: Guard = ({ patch }) => {
  if (patch.humanized_content === undefined) delete patch.humanized_from
}

const pictureColumns = (type: ImageEntityType) => [...new Set(pictureFieldsOf(type).map(columnOf))]

/**
 * Runs the writer's row and the stored one through `protect` as decoded records, then encodes the
 * result again to get cells.
 */
function keepImages<T>(type: ImageEntityType, codec: Codec<T>, protect: RecordProtector<T>): Guard {
  const columns = pictureColumns(type)
  return ({ patch, row, stored }, { removedImages, isCurrent }) => {
    const changed = columns.filter((column) => column in patch)
    if (isCurrent || changed.length === 0) return
    const removed = removedImages.get(imageEntityKey(row.project_id, type, row.id))
    const protection = { projectId: cellText(row.project_id), removed }
    const repaired = codec.toRow(protect(codec.fromRow(row), codec.fromRow(stored), protection))
    // Only columns already in the patch are taken over. The encoded record has others too, and
    // copying them would write what the writer never changed.
    for (const column of changed) patch[column] = repaired[column]
  }
}

function keepNewerImages(type: ImageEntityType): Guard {
  const columns = pictureColumns(type)
  return ({ patch, row, stored }, { isCurrent }) => {
    const storedTime = Date.parse(cellText(stored.updated_at))
    // Negated so that a date that cannot be parsed ends here as well: a comparison with NaN is
    // false, and the stored row then does not count as newer.
    if (isCurrent || !(storedTime > Date.parse(cellText(row.updated_at)))) return
    for (const column of columns) {
      const images = uniqueTrimmedList(parseJson(stored[column]))
      if (images.length === 0) continue
      if (column in patch) {
        const written = uniqueTrimmedList(parseJson(patch[column]))
        const kept = withOwnedCopies(images, written, cellText(row.project_id))
        // The writer's order comes first and the Set drops repeats: written [b] with kept [a, b]
        // gives [b, a].
        patch[column] = JSON.stringify([...new Set([...written, ...kept])])
      }
      // The later stored time stays, even if no picture column is in the patch. With the writer's
      // older time the row would no longer count as newer for the next late writer.
      patch.updated_at = new Date(storedTime).toISOString()
    }
  }
}

const keepPendingFamily: Guard = ({ patch, row, stored }, { db, pendingAssets }) => {
  const isPending = pendingAssets.has(pendingAssetKey(TABLES.sceneLocations, row.id))
  // A stored location without a family has nothing to keep, so the writer's family goes through.
  if (!isPending || !stored.family_id || stored.family_id === row.family_id) return
  delete patch.family_id
  delete patch.family_role
  if (!('identity_key' in patch)) return
  const family = selectRow(db, TABLES.sceneFamilies, { project_id: row.project_id, id: stored.family_id })
  // The key in the patch was made for the family just dropped, so it is made again with the name
  // of the stored one.
  patch.identity_key = withIdentityKey(sceneLocationCodec.fromRow(row), family && cellText(family.name)).identityKey
}

/**
 * Guards of a table run in this order on one patch. keepHumanizedSource has to follow keepText,
 * which may take out the de-AI text, and keepNewerImages adds to the lists that keepImages has
 * repaired.
 */
export const GUARDS = new Map<Table, Guard[]>([
  [TABLES.chapters, [keepText, keepHumanizedSource]],
  [TABLES.characters, [keepImages('character', characterCodec, protectCharacter)]],
  [TABLES.sceneFamilies, [keepImages('scene_family', sceneFamilyCodec, protectSceneFamily)]],
  [
    TABLES.sceneLocations,
    [
      keepImages('scene_location', sceneLocationCodec, protectSceneLocation),
      keepNewerImages('scene_location'),
      keepPendingFamily,
    ],
  ],
  [TABLES.propItems, [keepImages('prop_item', propItemCodec, protectPropItem), keepNewerImages('prop_item')]],
])

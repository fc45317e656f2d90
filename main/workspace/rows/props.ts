import { normalizePropCharacterLinks } from '@shared/images/associations'
import type { PropItemRecord } from '@shared/props/types'
import { normalizeSceneImportance } from '@shared/scenes/normalize'
import { parseJson } from '@shared/values'
import { type Codec, defineOpenCodec, imageList, integer, list, settled, text, textOr, times } from './codec'

const columns = defineOpenCodec<PropItemRecord>({
  id: text,
  projectId: null,
  name: text,
  aliases: list,
  type: textOr('道具'),
  description: text,
  visualDescription: text,
  storyFunction: text,
  currentState: text,
  firstSeenTitle: text,
  chapterTitles: list,
  sceneLocationId: text,
  characterId: text,
  characterIds: list,
  tags: list,
  propImages: imageList,
  appearances: list,
  evidence: list,
  importance: settled(normalizeSceneImportance),
  sortOrder: integer,
  ...times,
})

export const propItemCodec: Codec<PropItemRecord> = {
  toRow: (prop) => columns.toRow({ ...prop, ...normalizePropCharacterLinks(prop) }),
  fromRow: (row) => ({
    ...columns.fromRow(row),
    ...normalizePropCharacterLinks({ characterId: row.character_id, characterIds: parseJson(row.character_ids_json) }),
  }),
}

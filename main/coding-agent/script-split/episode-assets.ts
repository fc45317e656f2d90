// Which assets belong to an episode, and where their images lie. What cannot be read for certain is refused.
import { projectAssetFolder } from '@main/asset-files/paths'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredPlan } from '@main/workspace/plan-links'
import { characterCodec } from '@main/workspace/rows/characters'
import type { Row } from '@main/workspace/rows/codec'
import { propItemCodec } from '@main/workspace/rows/props'
import { sceneLocationCodec } from '@main/workspace/rows/scenes'
import { statement } from '@main/workspace/rows/statements'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { normalizeCharacter } from '@shared/characters/normalize'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { normalizeAssetImageValues, slashedPath } from '@shared/images/references'
import { CHAPTER_ASSET_ID_KEYS, type ChapterAssetAssociationOverrides } from '@shared/images/types'
import { normalizePropItems } from '@shared/props/normalize'
import { normalizeSceneLocations } from '@shared/scenes/normalize'
import { resolveEpisodeAssetIds } from '@shared/storyboard/episode-context'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { isRecord, parseJson } from '@shared/values'
import { assertProjectAssetPath } from './image-file'
import type { AssetSelection, SelectionKind } from './selections'

type FormalKind = Exclude<SelectionKind, 'temporary'>

type FormalAssetIds = Record<FormalKind, ReadonlySet<string>>

interface AssetImages {
  name: string
  images: string[]
}

const DAMAGED_OVERRIDES = '当前分集资产关联 overrides_json 损坏，无法安全验证排除名单'
const DAMAGED_LIST = '当前分集资产关联 JSON 数据损坏，无法安全验证资产归属'

const FORMAL_IMAGES: Record<FormalKind, string> = {
  character: 'SELECT name, character_images_json AS images FROM characters WHERE project_id = ? AND id = ?',
  scene: 'SELECT name, scene_images_json AS images FROM scene_locations WHERE project_id = ? AND id = ?',
  prop: 'SELECT name, prop_images_json AS images FROM prop_items WHERE project_id = ? AND id = ?',
}

const isListOf = (value: unknown, accepts: (entry: unknown) => boolean) =>
  value === undefined || (Array.isArray(value) && value.every(accepts))
const isText = (value: unknown) => typeof value === 'string'

/** A damaged list of exclusions must not count as an empty one. */
export function parseImageAssociationOverrides(json = ''): ChapterAssetAssociationOverrides {
  if (!json) return normalizeChapterAssetAssociationOverrides()
  const stored = parseJson(json)
  const isSound =
    isRecord(stored) &&
    CHAPTER_ASSET_ID_KEYS.every((name) => isListOf(stored[name], isText)) &&
    isListOf(stored.temporaryImages, isRecord)
  if (!isSound) throw new Error(DAMAGED_OVERRIDES)
  return normalizeChapterAssetAssociationOverrides(stored)
}

function readTemporaryImage(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  { key, assetId }: AssetSelection,
): AssetImages {
  if (!chapterId) throw new Error('拆剧本临时素材缺少分集 ID')
  const row = db
    .prepare<[string, string], { overrides: string }>(
      'SELECT overrides_json AS overrides FROM chapter_asset_associations WHERE project_id = ? AND chapter_id = ?',
    )
    .get(projectId, chapterId)
  const image = parseImageAssociationOverrides(row?.overrides).temporaryImages.find(({ id }) => id === assetId)
  if (!image) throw new Error(`所选临时素材已不存在或不属于当前分集：${key}`)

  const { name } = image
  const path = slashedPath(image.path)
  const isOfEpisode = path.startsWith(`${projectAssetFolder({ projectId, kind: 'episode', entityId: chapterId })}/`)
  const isBlockingMap =
    /^站位图-.+-[0-9a-f]{16}\.png$/.test(name) &&
    path === `${projectAssetFolder({ projectId, kind: 'generic' })}/${name}`
  if (!isOfEpisode && !isBlockingMap) throw new Error(`所选临时素材不是当前分集的受管图片：${name}`)
  assertProjectAssetPath(projectId, path, name)
  return { name, images: [path] }
}

/** The image list has the positions that the pages count by. */
export function readAuthoritativeAssetImages(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  selection: AssetSelection,
): AssetImages {
  const { key, kind, assetId } = selection
  if (kind === 'temporary') return readTemporaryImage(db, projectId, chapterId, selection)
  const row = db
    .prepare<[string, string], { name: string; images: string }>(FORMAL_IMAGES[kind])
    .get(projectId, assetId)
  if (!row) throw new Error(`所选本集资产已不存在或不属于当前项目：${key}`)
  return { name: row.name.trim() || assetId, images: normalizeAssetImageValues(parseJson(row.images)) }
}

const LISTS = ['chapter_titles_json', 'source_refs_json', 'evidence_json', 'aliases_json', 'appearances_json']

/** As the panel has them. */
function readAssets(db: SqliteDatabase, projectId: string) {
  function rowsOf({ name }: Table): Row[] {
    const rows = statement(db, `SELECT * FROM ${name} WHERE project_id = ? ORDER BY sort_order`).all(projectId)
    if (rows.some((row) => LISTS.some((list) => row[list] && !Array.isArray(parseJson(row[list])))))
      throw new Error(DAMAGED_LIST)
    return rows
  }
  return {
    characters: rowsOf(TABLES.characters).map((row) => normalizeCharacter(characterCodec.fromRow(row))),
    sceneLocations: normalizeSceneLocations(rowsOf(TABLES.sceneLocations).map(sceneLocationCodec.fromRow)),
    propItems: normalizePropItems(rowsOf(TABLES.propItems).map(propItemCodec.fromRow)),
  }
}

export function resolveFormalAssetIdsForChapter(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
): FormalAssetIds {
  const row = db
    .prepare<[string, string], { content: string; overrides?: string }>(
      `SELECT chapter.content, COALESCE(association.overrides_json, chapter.asset_association_overrides_json) AS overrides
      FROM chapters AS chapter
      LEFT JOIN chapter_asset_associations AS association
        ON association.project_id = chapter.project_id AND association.chapter_id = chapter.id
      WHERE chapter.project_id = ? AND chapter.id = ?`,
    )
    .get(projectId, chapterId)
  const plan = readStoredPlan(db, projectId)
  const episode = plan.chapters.find(({ id }) => id === chapterId)
  if (!row || !episode) throw new Error(`所选正式资产无法验证分集归属：当前分集不存在（${chapterId}）`)
  // As the panel finds it, or the host would refuse assets that the author sees in the episode.
  const book = { ...plan, ...readAssets(db, projectId) }
  const chapter = { ...episode, assetAssociationOverrides: parseImageAssociationOverrides(row.overrides) }
  return resolveEpisodeAssetIds(book, { chapter, text: getPlainTextFromEditorContent(row.content) })
}

// What one row makes of a record. A match fills what is empty; a record that an import made follows its row, but for
// what the author has changed in it.
import { withoutRemoved } from '@shared/assets/removed-labels'
import { normalizeCharacterAppearanceState } from '@shared/characters/appearance'
import type { Renamable } from '@shared/characters/former-names'
import { normalizeCharacter } from '@shared/characters/normalize'
import type { CharacterRecord, CharacterVoiceReference } from '@shared/characters/types'
import { replaceCharacterVoiceReference } from '@shared/characters/voice-reference'
import { normalizePropItem } from '@shared/props/normalize'
import type { PropItemRecord } from '@shared/props/types'
import { normalizeSceneFamilySpatialBlueprint } from '@shared/scenes/blueprint'
import { rememberingName } from '@shared/scenes/former-names'
import { normalizeSceneLocation } from '@shared/scenes/normalize'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { isSameValue, type UnknownRecord } from '@shared/values'
import { isDescriptionSummary } from '../summary'
import type { RowTarget } from './match'
import { type FeishuAssetRow, type Tagged, tagForRow, tagLabelsOf } from './rows'

/** A matched row with its files on disk. */
export interface FetchedRow {
  row: FeishuAssetRow
  target: RowTarget
  images: string[]
  voice?: CharacterVoiceReference
  /** What the row said at the last import. */
  lastCells?: UnknownRecord
}

type Cell = string | string[]

const NAMELESS = { character: '未命名人物', family: '未命名场景族组', scene: '未命名场景', prop: '未命名道具' }

/** The studio's own words for what nobody has written yet count as empty. */
function isUnwritten(value: unknown): boolean {
  const text = String(value ?? '').trim()
  return isStandIn(text) || Object.values(NAMELESS).includes(text)
}

/** Nothing where they are only the summary that a publish made of this record, which must not come back over its text. */
const notesOf = ({ row, target }: FetchedRow) =>
  row.sourceId === target.id && isDescriptionSummary(row.notes) ? '' : row.notes

const drawnCells = (fetched: FetchedRow) => ({
  name: fetched.row.displayName,
  description: fetched.row.originalDescription,
  visualDescription: notesOf(fetched),
  firstSeenTitle: fetched.row.firstEpisode,
  chapterTitles: fetched.row.episodes,
})

/** The fields of a record that its row fills. */
const CELLS = {
  character: (fetched: FetchedRow) => ({
    name: fetched.row.displayName,
    description: fetched.row.originalDescription,
    appearanceDescription: notesOf(fetched),
  }),
  variant: ({ row }: FetchedRow) => ({
    name: row.displayName,
    deltaDescription: row.notes || row.originalDescription,
  }),
  family: (fetched: FetchedRow) => ({
    name: fetched.row.displayName,
    description: fetched.row.originalDescription,
    sharedVisualRules: notesOf(fetched),
  }),
  scene: drawnCells,
  prop: drawnCells,
}

export const cellsOf = (fetched: FetchedRow): Record<string, Cell> => CELLS[fetched.target.type](fetched)

function withCells<Cells extends Record<string, Cell>, T extends Record<keyof Cells, Cell>>(
  record: T,
  cells: Cells,
  { lastCells, target }: FetchedRow,
  isOfRow: boolean,
): T {
  const held = new Map<string, unknown>(Object.entries(record))
  const isUntouched = (field: string) => isOfRow && lastCells && isSameValue(held.get(field), lastCells[field])
  const taken = Object.entries<Cell>(cells).filter(([field, cell]) => {
    const value = held.get(field)
    return cell.length > 0 && !isSameValue(cell, value) && (target.isNew || isUnwritten(value) || isUntouched(field))
  })
  return taken.length > 0 ? { ...record, ...Object.fromEntries(taken) } : record
}

const carriesTagOf = (record: Tagged, row: FeishuAssetRow) => tagLabelsOf(record).includes(tagForRow(row))
const joined = (held: string[], added: string[]) => [...new Set([...held, ...added])]
const stamped = <T>(before: T, after: T, now: string): T => (after === before ? before : { ...after, updatedAt: now })
const madeAt = (now: string) => ({ createdAt: now, updatedAt: now })

/** A card that was made from the row gets back the tag that it has lost, unless the author took it away. */
function withOwnTag(character: CharacterRecord, { row, target }: FetchedRow): CharacterRecord {
  const tags = target.isOwn && !carriesTagOf(character, row) ? withoutRemoved(character, [tagForRow(row)]) : []
  return tags.length > 0 ? { ...character, tags: [...character.tags, ...tags.map((label) => ({ label }))] } : character
}

export function characterOf(held: CharacterRecord | undefined, fetched: FetchedRow, now: string): CharacterRecord {
  const { row, target, images, voice } = fetched
  const tags = [{ label: tagForRow(row), tone: 'info' }]
  const start = held
    ? withOwnTag(held, fetched)
    : normalizeCharacter({
        id: target.id,
        name: row.displayName || NAMELESS.character,
        tags,
        characterImages: images,
        ...madeAt(now),
      })
  const character = withCells(start, CELLS.character(fetched), fetched, carriesTagOf(start, row))
  if (!voice) return character
  const { current, history } = replaceCharacterVoiceReference({
    current: character.voiceReference,
    history: character.voiceReferenceHistory,
    next: voice,
  })
  return { ...character, voiceReference: current, voiceReferenceHistory: history }
}

export function withVariant(character: CharacterRecord, fetched: FetchedRow, now: string): CharacterRecord {
  const { target, images } = fetched
  const held = character.appearanceVariants.find(({ id }) => id === target.id)
  if (!held && !target.isNew) return character
  const start = held ?? { id: target.id, name: '', kind: 'other', deltaDescription: '', images: [], ...madeAt(now) }
  const variant = {
    ...withCells(start, CELLS.variant(fetched), fetched, target.isOwn),
    images: joined(start.images, images),
  }
  // The first variant of a character counts as its base, which a costume from the Base is not.
  const others =
    character.appearanceVariants.length > 0
      ? character.appearanceVariants
      : [{ id: `appearance-base-${character.id}`, ...madeAt(now) }]
  const appearanceVariants = held ? others.map((other) => (other === held ? variant : other)) : [...others, variant]
  return {
    ...character,
    ...normalizeCharacterAppearanceState({ ...character, appearanceVariants }),
    characterImages: joined(character.characterImages, images),
  }
}

export function newFamily(id: string, name: string, now: string): SceneFamilyRecord {
  return {
    id,
    name,
    description: '',
    sharedVisualRules: '',
    colorPaletteMode: 'inherit',
    colorPaletteImages: [],
    colorPalettePrompt: '',
    spatialBlueprint: normalizeSceneFamilySpatialBlueprint(),
    baseSceneId: '',
    sourceRefs: [],
    sortOrder: 0,
    ...madeAt(now),
  }
}

/** A place that is renamed in the Base is still found under its old name. */
const followingName = <T extends Renamable>(held: T | undefined, next: T): T =>
  held && held.name !== next.name ? rememberingName(held, next) : next

export function familyOf(held: SceneFamilyRecord | undefined, fetched: FetchedRow, now: string) {
  const { target } = fetched
  const start = held ?? newFamily(target.id, NAMELESS.family, now)
  return stamped(start, followingName(held, withCells(start, CELLS.family(fetched), fetched, target.isOwn)), now)
}

function withDrawnCells<T extends SceneLocationRecord | PropItemRecord>(
  record: T,
  fetched: FetchedRow,
  now: string,
): T {
  return stamped(record, withCells(record, drawnCells(fetched), fetched, carriesTagOf(record, fetched.row)), now)
}

export function sceneOf(held: SceneLocationRecord | undefined, fetched: FetchedRow, now: string) {
  const { row, target, images } = fetched
  const { id, parentId: familyId } = target
  const fields = { id, familyId, name: NAMELESS.scene, type: '场景', familyRole: row.displayName, identityKey: '' }
  const assetState = { stateLabel: '基础状态', isBaseState: true, baseSceneId: id }
  const start =
    held ??
    normalizeSceneLocation({ ...fields, assetState, tags: [tagForRow(row)], sceneImages: images, ...madeAt(now) }, 0)
  return followingName(held, withDrawnCells(start, fetched, now))
}

export function propOf(held: PropItemRecord | undefined, fetched: FetchedRow, now: string) {
  const { row, target, images } = fetched
  const start =
    held ??
    normalizePropItem(
      { id: target.id, name: NAMELESS.prop, tags: [tagForRow(row)], propImages: images, ...madeAt(now) },
      0,
    )
  return withDrawnCells(start, fetched, now)
}

// What one row makes of a record. A match fills what is empty; only a record that an import made follows its row.
import { normalizeCharacterAppearanceState } from '@shared/characters/appearance'
import { normalizeCharacter } from '@shared/characters/normalize'
import type { CharacterRecord, CharacterVoiceReference } from '@shared/characters/types'
import { replaceCharacterVoiceReference } from '@shared/characters/voice-reference'
import { DEFAULT_CHARACTER_DESCRIPTION, DEFAULT_SCENE_DESCRIPTION } from '@shared/extraction/candidates'
import { normalizePropItem } from '@shared/props/normalize'
import type { PropItemRecord } from '@shared/props/types'
import { normalizeSceneFamilySpatialBlueprint } from '@shared/scenes/blueprint'
import { normalizeSceneLocation } from '@shared/scenes/normalize'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { isSameValue } from '@shared/values'
import { isDescriptionSummary } from '../summary'
import type { RowTarget } from './match'
import { type FeishuAssetRow, type Tagged, tagForRow, tagLabelsOf } from './rows'

/** A matched row with its files on disk. */
export interface FetchedRow {
  row: FeishuAssetRow
  target: RowTarget
  images: string[]
  voice?: CharacterVoiceReference
}

type Cell = string | string[]

/** The studio's own words for what nobody has written yet count as empty. */
const isUnwritten = (value: unknown) =>
  ['', DEFAULT_CHARACTER_DESCRIPTION, DEFAULT_SCENE_DESCRIPTION].includes(String(value ?? '').trim())

/** A publish writes summaries into the Base, which must not come back over the author's texts. */
function withCells<Cells extends Record<string, Cell>, T extends Record<keyof Cells, Cell>>(
  record: T,
  cells: Cells,
  followsRow: boolean,
): T {
  const held = new Map<string, unknown>(Object.entries(record))
  const taken = Object.entries<Cell>(cells).filter(([field, cell]) => {
    const value = held.get(field)
    return cell.length > 0 && !isSameValue(cell, value) && (followsRow || isUnwritten(value))
  })
  return taken.length > 0 ? { ...record, ...Object.fromEntries(taken) } : record
}

const carriesTagOf = (record: Tagged, row: FeishuAssetRow) => tagLabelsOf(record).includes(tagForRow(row))
/** Nothing where they are only the summary that a publish made of this record. */
const notesFor = ({ id }: { id: string }, { sourceId, notes }: FeishuAssetRow) =>
  sourceId === id && isDescriptionSummary(notes) ? '' : notes
const joined = (held: string[], added: string[]) => [...new Set([...held, ...added])]
const stamped = <T>(before: T, after: T, now: string): T => (after === before ? before : { ...after, updatedAt: now })
const madeAt = (now: string) => ({ createdAt: now, updatedAt: now })

export function characterOf(held: CharacterRecord | undefined, fetched: FetchedRow, now: string): CharacterRecord {
  const { row, target, images, voice } = fetched
  const tags = [{ label: tagForRow(row), tone: 'info' }]
  const start =
    held ??
    normalizeCharacter({
      id: target.id,
      name: row.displayName || '未命名人物',
      tags,
      characterImages: images,
      ...madeAt(now),
    })
  const cells = {
    name: row.displayName,
    description: row.originalDescription,
    appearanceDescription: notesFor(start, row),
  }
  const character = withCells(start, cells, carriesTagOf(start, row))
  if (!voice) return character
  const { current, history } = replaceCharacterVoiceReference({
    current: character.voiceReference,
    history: character.voiceReferenceHistory,
    next: voice,
  })
  return { ...character, voiceReference: current, voiceReferenceHistory: history }
}

export function withVariant(
  character: CharacterRecord,
  { row, target, images }: FetchedRow,
  now: string,
): CharacterRecord {
  const held = character.appearanceVariants.find(({ id }) => id === target.id)
  if (!held && !target.isNew) return character
  const start = held ?? { id: target.id, name: '', kind: 'other', deltaDescription: '', images: [], ...madeAt(now) }
  const cells = { name: row.displayName, deltaDescription: row.notes || row.originalDescription }
  const variant = {
    ...withCells(start, cells, target.isOwn),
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

export function familyOf(held: SceneFamilyRecord | undefined, { row, target }: FetchedRow, now: string) {
  const start = held ?? newFamily(target.id, '未命名场景族组', now)
  const cells = { name: row.displayName, description: row.originalDescription, sharedVisualRules: notesFor(start, row) }
  return stamped(start, withCells(start, cells, target.isOwn), now)
}

function withDrawnCells<T extends SceneLocationRecord | PropItemRecord>(
  record: T,
  row: FeishuAssetRow,
  now: string,
): T {
  const cells = {
    name: row.displayName,
    description: row.originalDescription,
    visualDescription: notesFor(record, row),
    firstSeenTitle: row.firstEpisode,
    chapterTitles: row.episodes,
  }
  return stamped(record, withCells(record, cells, carriesTagOf(record, row)), now)
}

export function sceneOf(held: SceneLocationRecord | undefined, { row, target, images }: FetchedRow, now: string) {
  const { id, parentId: familyId } = target
  const fields = { id, familyId, name: '未命名场景', type: '场景', familyRole: row.displayName, identityKey: '' }
  const assetState = { stateLabel: '基础状态', isBaseState: true, baseSceneId: id }
  const start =
    held ??
    normalizeSceneLocation({ ...fields, assetState, tags: [tagForRow(row)], sceneImages: images, ...madeAt(now) }, 0)
  return withDrawnCells(start, row, now)
}

export function propOf(held: PropItemRecord | undefined, { row, target, images }: FetchedRow, now: string) {
  const start =
    held ??
    normalizePropItem(
      { id: target.id, name: '未命名道具', tags: [tagForRow(row)], propImages: images, ...madeAt(now) },
      0,
    )
  return withDrawnCells(start, row, now)
}

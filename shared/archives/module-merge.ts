// How the records of a JSON module file join a project. Nothing is ever deleted.
import { type AssetRecord, assetImagesOf } from '@shared/assets/kinds'
import { copiesOfReplaced } from '@shared/chapters/conflict-copy'
import type { ChapterContext } from '@shared/chapters/outline-sync'
import { versionsOfLostTexts, withoutEmptying } from '@shared/chapters/reimport'
import { formerNamesAfter } from '@shared/characters/former-names'
import type { CharacterRecord } from '@shared/characters/types'
import { replaceCharacterVoiceReference } from '@shared/characters/voice-reference'
import { createWorkspaceEntityIdMap, remapWorkspaceEntityIds } from '@shared/copies/remap'
import { CARD_LISTS, mainListOf, pictureFieldsOf } from '@shared/images/file-fields'
import { IMAGE_ENTITY_TYPES, type ImageEntityType } from '@shared/images/types'
import type { InVolume } from '@shared/outline/volumes'
import type { ProjectKind } from '@shared/projects/types'
import { rememberingName } from '@shared/scenes/former-names'
import type { SceneFamilyRecord } from '@shared/scenes/types'
import { placeAsInFile } from '@shared/transfer/place-as-in-file'
import type { ImportMode } from '@shared/transfer/types'
import { asList, asRecord, uniqueBy, uniqueId } from '@shared/values'
import { normalizeProjectWorkspaceData } from '@shared/workspace/normalize'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { JSON_MODULE_COLLECTIONS, type MaterialModule } from './json-envelope'
import { type Material, type MaterialCollection, matchRecords, type RecordOf } from './module-matching'

type Card = AssetRecord | SceneFamilyRecord

function picturesOf(card: Card): string[] {
  if ('spatialBlueprint' in card) return card.colorPaletteImages
  const looks = 'appearanceVariants' in card ? card.appearanceVariants : []
  return [...assetImagesOf(card), ...looks.flatMap(({ images }) => images)]
}

const joined = (held: readonly string[], imported: readonly string[]) => [...new Set([...held, ...imported])]

/** What the imported card shows and the held one does not. */
function newPictures(held: Card, imported: Card): string[] {
  const own = picturesOf(held)
  return joined([], picturesOf(imported)).filter((image) => !own.includes(image))
}

function joiningMedia(held: CharacterRecord, imported: CharacterRecord): CharacterRecord {
  const looks = imported.appearanceVariants.map((look) => ({
    ...look,
    images: joined(held.appearanceVariants.find(({ id }) => id === look.id)?.images ?? [], look.images),
  }))
  const voices = replaceCharacterVoiceReference({
    current: held.voiceReference,
    next: imported.voiceReference,
    history: [...held.voiceReferenceHistory, ...imported.voiceReferenceHistory],
  })
  const borne = [...(imported.formerNames ?? []), ...(held.formerNames ?? [])]
  const formerNames = formerNamesAfter({ name: held.name, formerNames: borne }, imported.name)
  return {
    ...imported,
    ...(formerNames.length > 0 && { formerNames }),
    avatar: held.avatar || imported.avatar,
    characterImages: [...held.characterImages, ...newPictures(held, imported)],
    assetCompliance: { ...imported.assetCompliance, ...held.assetCompliance },
    voiceReference: voices.current,
    voiceReferenceHistory: voices.history,
    appearanceVariants: uniqueBy([...looks, ...held.appearanceVariants], ({ id }) => id),
  }
}

/** The new pictures join the main list. Every other list stays the held one. */
function joiningPictures<T extends Card>(type: ImageEntityType, held: T, imported: T): T {
  const lists = pictureFieldsOf(type).filter(({ at }) => Object.hasOwn(held, at))
  const own = lists.map(({ at }) => [at, Reflect.get(held, at)])
  const main = mainListOf(type)
  return { ...imported, ...Object.fromEntries(own), [main]: [...picturesOf(held), ...newPictures(held, imported)] }
}

function keepingBlueprint(held: SceneFamilyRecord, imported: SceneFamilyRecord): SceneFamilyRecord {
  const { blueprintImages, cleanBlueprintImages } = held.spatialBlueprint
  return {
    ...rememberingName(held, joiningPictures('scene_family', held, imported)),
    spatialBlueprint: { ...imported.spatialBlueprint, blueprintImages, cleanBlueprintImages },
  }
}

/** The pictures of a file join those of the record that it replaces, which keeps its place. */
const REPLACE: { [Name in MaterialCollection]?: (held: RecordOf<Name>, imported: RecordOf<Name>) => RecordOf<Name> } = {
  characters: joiningMedia,
  sceneFamilies: keepingBlueprint,
  sceneLocations: (held, imported) => rememberingName(held, joiningPictures('scene_location', held, imported)),
  propItems: (held, imported) => joiningPictures('prop_item', held, imported),
  outlineItems: ({ volumeId }, imported) => ({ ...imported, volumeId }),
  chapters: (held, imported) => ({
    ...withoutEmptying(held, imported),
    volumeId: held.volumeId,
    outlineItemId: held.outlineItemId || imported.outlineItemId,
    assetAssociationOverrides: held.assetAssociationOverrides,
  }),
  chapterVersions: (held) => held,
}

function mergeCollection<Name extends MaterialCollection>(name: Name, held: Material, imported: Material) {
  const arriving = new Map(imported[name].map((record) => [record.id, record]))
  const orderOf = (record: object) => ('sortOrder' in record ? Number(record.sortOrder) : undefined)
  const placed = (record: RecordOf<Name>, sortOrder: number | undefined) =>
    orderOf(record) === undefined ? record : { ...record, sortOrder }
  const records = held[name].map((record) => {
    const replacement = arriving.get(record.id)
    arriving.delete(record.id)
    return replacement ? placed(REPLACE[name]?.(record, replacement) ?? replacement, orderOf(record)) : record
  })
  const end = held[name].reduce((last, record) => Math.max(last, orderOf(record) ?? -1), -1) + 1
  return [...records, ...[...arriving.values()].map((record, index) => placed(record, end + index))]
}

/** Those after the first `heldCount` have come with the file. What the author had deleted comes back to its neighbours. */
function besideNeighbours<T extends InVolume & { id: string }>(
  entries: T[],
  heldCount: number,
  file: readonly T[],
): T[] {
  const byId = new Map(entries.map((entry) => [entry.id, entry]))
  const inFile = new Set(file.flatMap(({ id }) => byId.get(id) ?? []))
  return placeAsInFile(entries.slice(0, heldCount), [...inFile])
}

/** The file's records, normalized. Where it has no characters or no volumes, its references mean the project's. */
function readMaterial(module: MaterialModule, data: unknown, held: ProjectWorkspace, projectKind: ProjectKind) {
  const names = JSON_MODULE_COLLECTIONS[module].filter((name) => asList(asRecord(data)[name]).length > 0)
  const pick = (source: object) => Object.fromEntries(names.map((name) => [name, Reflect.get(source, name)]))
  const { characters, outlineVolumes } = held
  const whole = normalizeProjectWorkspaceData({ characters, outlineVolumes, ...pick(asRecord(data)) }, { projectKind })
  const none = Object.fromEntries(JSON_MODULE_COLLECTIONS[module].map((name) => [name, []]))
  // Scenes without a family have been given one.
  const families = module === 'scenes' && { sceneFamilies: whole.sceneFamilies }
  return { ...whole, ...none, ...pick(whole), ...families }
}

/** The file's records under the ids that they will have in the project. */
export function prepareModuleImport(
  module: MaterialModule,
  data: unknown,
  held: ProjectWorkspace,
  mode: ImportMode,
  projectKind: ProjectKind,
): Material {
  const read = readMaterial(module, data, held, projectKind)
  const own = Object.fromEntries(JSON_MODULE_COLLECTIONS[module].map((name) => [name, read[name]]))
  const matches = mode === 'overwrite' ? matchRecords(JSON_MODULE_COLLECTIONS[module], held, read) : []
  const idMap = new Map([...createWorkspaceEntityIdMap(own, uniqueId), ...matches])
  // Read again, since which voices a character may have depends on its id.
  return readMaterial(module, remapWorkspaceEntityIds(own, idMap), held, projectKind)
}

/** The pictures that come to cards of the project, by card. */
export function picturesForHeldCards(held: ProjectWorkspace, imported: Material) {
  return IMAGE_ENTITY_TYPES.flatMap((entityType) => {
    const cards: readonly Card[] = held[CARD_LISTS[entityType]]
    const cardsById = new Map(cards.map((card) => [card.id, card]))
    return imported[CARD_LISTS[entityType]].flatMap((card) => {
      const twin = cardsById.get(card.id)
      const images = twin ? newPictures(twin, card) : []
      return images.length > 0 ? { entityType, entityId: card.id, images } : []
    })
  })
}

function mergeChapters(held: ProjectWorkspace, imported: Material, context: ChapterContext) {
  const bound = new Set(held.chapters.map(({ outlineItemId }) => outlineItemId))
  const freeItems = new Set(held.outlineItems.map(({ id }) => id).filter((id) => !bound.has(id)))
  const arriving = imported.chapters.map((chapter) =>
    freeItems.has(chapter.outlineItemId) ? chapter : { ...chapter, outlineItemId: '' },
  )
  const chapters = mergeCollection('chapters', held, { ...imported, chapters: arriving })
  const documents = mergeCollection('chapterParallelDocuments', held, imported)
  const lostTexts = held.chapters.flatMap((before, at) => versionsOfLostTexts(before, chapters[at] ?? before, context))
  return {
    // Here a volume only says where its chapters stand: one that exists keeps its summary and its documents.
    outlineVolumes: uniqueBy([...held.outlineVolumes, ...imported.outlineVolumes], ({ id }) => id),
    chapters: besideNeighbours(chapters, held.chapters.length, imported.chapters),
    chapterVersions: [...lostTexts, ...mergeCollection('chapterVersions', held, imported)],
    chapterParallelDocuments: [...documents, ...copiesOfReplaced(held.chapterParallelDocuments, documents)],
  }
}

/** `imported` is what `prepareModuleImport` answered. The chapters that it replaces must come with their bodies. */
export function mergeModule(
  module: MaterialModule,
  held: ProjectWorkspace,
  imported: Material,
  context: ChapterContext,
): ProjectWorkspace {
  if (module === 'chapters') return { ...held, ...mergeChapters(held, imported, context) }
  const collections = JSON_MODULE_COLLECTIONS[module].map((name) => [name, mergeCollection(name, held, imported)])
  const merged: ProjectWorkspace = { ...held, ...Object.fromEntries(collections) }
  if (module !== 'outline') return merged
  const items = besideNeighbours(merged.outlineItems, held.outlineItems.length, imported.outlineItems)
  return { ...merged, outlineItems: items.map((item, sortOrder) => ({ ...item, sortOrder })) }
}

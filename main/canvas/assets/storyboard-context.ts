import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CanvasStoryboardContext, CanvasStoryboardSegment } from '@shared/canvas/page-hooks'
import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import { isUnnamedExtras } from '@shared/characters/asset-kind'
import type { CharacterAppearanceVariant, CharacterRecord } from '@shared/characters/types'
import {
  assetInventory,
  bindableAsset,
  type EpisodeAssetInventoryItem,
  excludedAssetIds,
  meantInEpisode,
} from '@shared/episodes/inventory'
import { buildAssetNameIndex } from '@shared/episodes/name-index'
import { resolveEpisodeImageOverride } from '@shared/images/image-overrides'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import type { ProjectKind } from '@shared/projects/types'
import { isNoCharacter } from '@shared/screenplay/speaker'
import { withSegments } from '@shared/storyboard/heading-forms'
import { storyboardToOrder } from '@shared/storyboard/present-style'
import { parseStoryboardSegmentHeading } from '@shared/storyboard/segment-blocks'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { createAssetBindingSuggester, type ScriptSplitAssetBinding } from '@shared/storyboard/units/bindings'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { productionInput } from '@shared/storyboard/units/document-input'
import { comparableAssetName, readRoleCodes, roleCodeOf } from '@shared/storyboard/units/mentions'
import { normalizeScriptSplitProductionText } from '@shared/storyboard/units/source-text'
import type { ScriptSplitProductionUnit } from '@shared/storyboard/units/types'
import { findUnitTitle, readUnitTitle } from '@shared/text/unit-titles'
import { groupBy, uniqueBy } from '@shared/values'
import { isOfFormerStyle } from '@shared/visual-style/profile-changes'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ManagedAsset, ManagedAssetIndex } from './managed-index'

/** As many as any model takes. */
const MAX_PICTURES = 9
/** Behind 第9集. */
const LASTS = /^(?:起|开始|以后|之后)/

/** The segments as the canvas reads them: of a number that occurs twice, the first. */
function numberedUnits(units: readonly ScriptSplitProductionUnit[]) {
  const numbered = units.flatMap((unit) => {
    // A deleted segment leaves a gap: the third one may be video 4.
    const video = parseStoryboardSegmentHeading(unit.title)?.videoNumber
    return video ? [{ video, unit }] : []
  })
  return uniqueBy(numbered, ({ video }) => video)
}

/** 封条 for 封条.png and 封条-标注.png. */
const nameOfPicture = (fileName: string) => fileName.replace(/\.[a-z\d]{2,5}$/i, '').replace(/-标注$/, '')

interface NamedInSegment {
  asset: EpisodeAssetInventoryItem
  /** As the segment calls it. */
  name: string
}

/**
 * Whom and what a segment names, one for each name and kind. A name of two tells nothing. `otherSelves` are people whom it
 * shows in a second look as well, `unfiled` those who have no card.
 */
function createSegmentReader(inventory: readonly EpisodeAssetInventoryItem[]) {
  const byId = new Map(inventory.map((asset) => [asset.id, asset]))
  const suggestBindings = createAssetBindingSuggester(inventory.map(bindableAsset))
  return (unit: ScriptSplitProductionUnit) => {
    const { suggestedAssetBindings, otherSelves, unresolvedAssetMentions } = suggestBindings(unit)
    const unclear = new Set<string>()
    const left = unresolvedAssetMentions.flatMap(({ mentionName, candidateAssetIds }) => {
      const candidates = candidateAssetIds.flatMap((id) => byId.get(id) ?? [])
      const own = candidates.filter(({ name }) => comparableAssetName(name) === comparableAssetName(mentionName))
      return [...groupBy(own.length ? own : candidates, ({ kind }) => kind).values()].flatMap((namesakes) => {
        const pictured = namesakes.length > 1 ? namesakes.filter(({ hasImage }) => hasImage) : namesakes
        if (pictured.length > 1) unclear.add(mentionName)
        return pictured.length === 1 ? pictured.map((asset) => ({ asset, name: mentionName })) : []
      })
    })
    const named = ({ assetId, mentionName: name }: ScriptSplitAssetBinding): NamedInSegment[] => {
      const asset = byId.get(assetId)
      return asset ? [{ asset, name }] : []
    }
    const codes = readRoleCodes(unit.rawBlock)
    // C1 and 林晚（婚纱） are 林晚. Nobody draws a crowd or a voice.
    const unfiled = unresolvedAssetMentions
      .filter(({ kind, evidence, reason }) => `${kind} ${evidence} ${reason}` === 'character typed-field not-found')
      .map(({ mentionName: name }) => (codes.get(roleCodeOf(name)) ?? name).replace(/(?<=.)[（(].*$/, '').trim())
      .filter((name) => !isNoCharacter(name) && !isUnnamedExtras(name, false))
    const usualLooks = unresolvedAssetMentions
      .filter(({ reason }) => reason === 'missing-image')
      .flatMap(({ mentionName: name, candidateAssetIds }) =>
        candidateAssetIds.flatMap((id) => (byId.get(id)?.hasImage ? { asset: byId.get(id)!, name } : [])),
      )
    return {
      usualLooks,
      named: uniqueBy([...suggestedAssetBindings.flatMap(named), ...left], ({ asset }) => asset.id),
      otherSelves: otherSelves.flatMap(named),
      unfiled: [...new Set(unfiled)],
      unclear: [...unclear],
    }
  }
}

/** As its author says: 第9集起, 第3-5集 or 第40集婚礼上. Of others nobody knows whether they are worn there. */
function isWornIn(episode: number | undefined, { deltaDescription }: CharacterAppearanceVariant): boolean {
  const { number, last, name } = findUnitTitle(deltaDescription, '集') ?? {}
  if (!episode || !number) return false
  return episode >= number && (episode <= (last ?? number) || LASTS.test(name ?? ''))
}

/** Which picture shows somebody or something in a segment. */
function createPictureReader(
  index: ManagedAssetIndex,
  characters: readonly CharacterRecord[],
  inventory: readonly EpisodeAssetInventoryItem[],
  overrides: ChapterAssetAssociationOverrides | undefined,
  place: { documentId: string; episodeSegments: readonly string[] },
) {
  const people = buildAssetNameIndex({
    ...{ character: inventory.filter(({ kind }) => kind === 'character'), scene: [], prop: [] },
  })
  const looks = new Map(
    characters.flatMap(({ appearanceVariants }) => appearanceVariants.map((look) => [look.id, look])),
  )
  const byEntity = new Map<string, Map<string, ManagedAsset>>()
  for (const asset of index.byId.values()) {
    if (asset.reference.kind !== 'image') continue
    for (const id of asset.entityIds) byEntity.set(id, (byEntity.get(id) ?? new Map()).set(asset.source, asset))
  }
  /** 林晚（婚纱） shows the wedding dress. */
  const lookOf = ({ asset, name }: NamedInSegment) =>
    looks.get((asset.kind === 'character' && people.meant('character', name).look?.id) || '')

  const sourcesOf = ({ asset }: NamedInSegment) => byEntity.get(asset.id) ?? new Map<string, ManagedAsset>()
  const sourceOfLook = (shown: NamedInSegment) =>
    lookOf(shown)
      ?.images.find((image) => sourcesOf(shown).has(image.trim()))
      ?.trim()

  /** The one that the author has chosen for the segment or the episode. */
  function chosenOf(shown: NamedInSegment, segmentText: string): string | undefined {
    const { kind, id } = shown.asset
    const images = [...sourcesOf(shown).keys()]
    const query = { assetKey: `${kind}:${id}`, images, segmentText, ...place }
    return resolveEpisodeImageOverride(overrides, query)
  }
  const sourceOf = (shown: NamedInSegment, segmentText: string): string =>
    chosenOf(shown, segmentText) ?? sourceOfLook(shown) ?? sourcesOf(shown).keys().next().value ?? ''

  function pictureOf(shown: NamedInSegment, source: string, segmentText: string): CanvasAssetReference[] {
    const { asset, name } = shown
    const chosen = sourcesOf(shown).get(source)
    if (!chosen) return []
    // The order says of a picture whom it shows, which must be somebody of whom the segment speaks.
    const isCalledSo = segmentText.includes(asset.name)
    const label = isCalledSo ? chosen.reference.label : chosen.reference.label.replace(asset.name, () => name)
    return [{ ...chosen.reference, label }]
  }
  return { byEntity, lookOf, chosenOf, sourceOfLook, sourceOf, pictureOf }
}

/** What the project says of a storyboard's cards. Where nobody has said otherwise, a short drama is upright. */
export function storyboardContext(
  index: ManagedAssetIndex,
  workspace: ProjectWorkspace,
  documentId: string,
  kind?: ProjectKind,
  drawnAt?: (source: string) => string | undefined,
): CanvasStoryboardContext {
  const { characters, sceneLocations, propItems, chapters, chapterParallelDocuments } = workspace
  const document = chapterParallelDocuments.find(({ id }) => id === documentId)
  if (!document) return { segments: [] }
  const { aspectRatio = 'auto', duration } = document.storyboardOptions ?? {}
  const usualRatio = kind === 'short-drama' ? '9:16' : undefined
  const ratio = aspectRatio === 'auto' ? usualRatio : aspectRatio
  const overrides = chapters.find(({ id }) => id === document.chapterId)?.assetAssociationOverrides
  const excluded = excludedAssetIds(overrides)
  const inventory = meantInEpisode(assetInventory(characters, sceneLocations, propItems), overrides)
  const read = createSegmentReader(inventory)
  const added = (overrides?.temporaryImages ?? []).map(({ id, name }) => ({ id, name: nameOfPicture(name) }))
  // Among all names, so that one of them is not found in a longer one.
  const names = buildAssetNameIndex({ character: [], scene: [], prop: [...inventory, ...added] })
  const episode = readUnitTitle(chapters.find(({ id }) => id === document.chapterId)?.title ?? '')?.number
  const contentText = withSegments(normalizeScriptSplitProductionText(document.content))
  const input = { ...productionInput(document), contentText, skillId: AUTO_STORYBOARD_SKILL_ID }
  const { units } = compileScriptSplitProductionDocument(input)
  const places = new Map([...index.byId.keys()].map((assetId, place) => [assetId, place]))
  const placeOf = ({ assetId }: CanvasAssetReference) => places.get(assetId) ?? 0
  const inEpisode = { documentId, episodeSegments: units.map(({ rawBlock }) => rawBlock) }
  const pictured = createPictureReader(index, characters, inventory, overrides, inEpisode)
  const { byEntity, lookOf, chosenOf, sourceOfLook, sourceOf, pictureOf } = pictured

  const looks = characters.flatMap(({ appearanceVariants }) => appearanceVariants)
  /** A look has the style of the picture that it was drawn from. */
  function isOfStyleBefore({ assetId }: CanvasAssetReference): boolean {
    const { source } = index.byId.get(assetId)!
    const drawnFrom = looks.find(({ images }) => images[0] === source)?.drawnFrom
    return [source, drawnFrom].some((one) => one && isOfFormerStyle(drawnAt?.(one), workspace.visualStyleProfile))
  }

  const readings = numberedUnits(units).map(({ video, unit }) => ({ video, unit, ...read(unit) }))
  const nameables = readings.flatMap(({ named, otherSelves }) => [...named, ...otherSelves])
  // A segment that was made anew since knows more than the others.
  const first = document.storyboardSoftCheck?.originalOutput
  const namedLooks = new Set(nameables.filter(({ name }) => first?.includes(name) ?? true).map(lookOf))
  /** What a storyboard names it knows, and has left out elsewhere on purpose. */
  const isNewLook = (look: CharacterAppearanceVariant) =>
    !look.isBase &&
    look.images.length > 0 &&
    look.createdAt > document.generatedAt &&
    isWornIn(episode, look) &&
    !namedLooks.has(look)

  const segments = readings.map((reading): CanvasStoryboardSegment => {
    const { video, unit, named, otherSelves, unfiled, unclear, usualLooks } = reading
    const isIn = ({ asset: { kind, id } }: NamedInSegment) => !excluded[kind].includes(id)
    const [shown, others] = [named.filter(isIn), otherSelves.filter(isIn)]
    const namedIds = new Set(names.scan(unit.rawBlock).flatMap(({ ids }) => [...ids]))
    const pictures = [
      ...shown.flatMap((one) => pictureOf(one, sourceOf(one, unit.rawBlock), unit.rawBlock)),
      ...others.flatMap((one) => pictureOf(one, sourceOfLook(one) ?? '', unit.rawBlock)),
      ...added
        .filter(({ id }) => namedIds.has(id))
        .flatMap(({ id }) => [...(byEntity.get(id)?.values() ?? [])].map(({ reference }) => reference)),
    ]
    const cast = shown.filter(({ asset }) => asset.kind === 'character').map(({ asset }) => asset.id)
    const strangers = unfiled.filter((name) => !added.some((picture) => picture.name === name))
    const unpictured = usualLooks.flatMap((one) => (isIn(one) && !chosenOf(one, unit.rawBlock) ? one.name : []))
    const newLooks = shown
      .filter((one) => lookOf(one)?.isBase !== false && !chosenOf(one, unit.rawBlock))
      .flatMap(({ asset }) => {
        const variants = characters.find(({ id }) => id === asset.id)?.appearanceVariants ?? []
        return variants.filter(isNewLook).map((look) => `${asset.name}（${look.name}）`)
      })
    const all = uniqueBy(pictures, ({ assetId }) => assetId)
    const taken = all.slice(0, MAX_PICTURES).toSorted((a, b) => placeOf(a) - placeOf(b))
    const formerStyles = [...new Set(taken.filter(isOfStyleBefore).map(({ label }) => label.replace(/^.* · /, '')))]
    const notices: [names: string[], told: string][] = [
      [unpictured, '还没有图片，用的是平时的形象。'],
      [newLooks, '比这份分镜新，用的仍是平时的形象。要用新形象，请换图片。'],
      [formerStyles, '的图片是照换画风之前的样子画的，可能不合现在的画风。'],
    ]
    return {
      ...{ video, people: [...cast, ...strangers], unclear, pictures: taken },
      ...(unpictured.length > 0 && { usualLooks: unpictured }),
      pictureNotices: notices.flatMap(([names, told]) => (names.length > 0 ? `“${names.join('”“')}”${told}` : [])),
      ...(all.length > taken.length && { isCut: true }),
    }
  })
  const { videos } = parseStoryboardVideos(storyboardToOrder(document, workspace.visualStyleProfile))
  return {
    videos,
    segments,
    ...(ratio && { ratio }),
    ...(duration && { duration: Number(duration) }),
  }
}

// Reads the places of one chunk, and their families: facts only, never how they are to be drawn.
import type { AiTaskHandler } from '@shared/ai/handler'
import { textsUnder } from '@shared/ai/reply-checks'
import { normalizeSceneAssetFacts } from '@shared/scenes/fact-text'
import { normalizeSceneAssetState } from '@shared/scenes/normalize'
import {
  ASSET_IMPORTANCES,
  type ExtractedSceneAssetState,
  type SceneBlueprintSpace,
  type SceneSourceRef,
} from '@shared/scenes/types'
import { DEFAULT_SCENE_DESCRIPTION, ROSTER_SCENE_DESCRIPTION } from '@shared/stand-ins/texts'
import { asList, asRecord, choice, isRecord, recordList, scalarText, type UnknownRecord } from '@shared/values'
import { EXTRACTION_LIMITS, type ExtractedScene, type ExtractedSceneFamily } from '../candidates'
import { fallbackChapterTitle } from '../headings'
import { distinctTexts, isPartialExtraction, provenFirst, readConfidence, readRosterReply } from './common'
import { buildSceneExtractionPrompt } from './scene-prompt'

/**
 * Stands in for a reason the model left out, and for all references that are made from evidence.
 */
const DEFAULT_REASON = '正文证据'

/**
 * An empty entry means no limit, since `slice(0, undefined)` keeps everything: a profile answers a
 * given list, and cutting it would lose scenes that were asked for. Passes not named here fall
 * back to `EXTRACTION_LIMITS`.
 */
const KEPT: Record<string, { scenes?: number; sceneFamilies?: number }> = {
  roster: { scenes: EXTRACTION_LIMITS.rosterScenes, sceneFamilies: EXTRACTION_LIMITS.rosterScenes },
  profile: {},
}

/**
 * For descriptive texts only. Names and quotations bypass it, because they must stay as they stand
 * in the chunk.
 */
const factText = (value: unknown) => normalizeSceneAssetFacts(scalarText(value))
/**
 * The filter comes last, so an entry that `factText` empties is dropped too.
 */
const factList = (value: unknown) => distinctTexts(value, 20).map(factText).filter(Boolean)

/**
 * A missing title is filled with the fallback, but a missing snippet drops the reference. Dropping
 * happens before the cut to eight, so blanks take no place.
 */
function readSourceRefs(value: unknown, fallbackTitle: string): SceneSourceRef[] {
  return recordList(value)
    .map((raw) => ({
      chapterTitle: scalarText(raw.chapterTitle) || fallbackTitle,
      snippet: scalarText(raw.snippet, 140),
      reason: scalarText(raw.reason) || DEFAULT_REASON,
    }))
    .filter(({ snippet }) => snippet)
    .slice(0, 8)
}

/**
 * A space with only the name 堂屋 gets the id 堂屋. With neither id nor name the id stays empty, and
 * `readFamily` removes the space.
 */
function readSpace(raw: UnknownRecord): SceneBlueprintSpace {
  const name = scalarText(raw.name)
  return {
    id: scalarText(raw.id) || name,
    name,
    role: scalarText(raw.role),
    position: scalarText(raw.position),
    connectedTo: distinctTexts(raw.connectedTo, 12),
    entrances: distinctTexts(raw.entrances, 12),
    keyProps: factList(raw.keyProps),
    materialRules: factList(raw.materialRules),
  }
}

function readFamily(raw: UnknownRecord, fallbackTitle: string): ExtractedSceneFamily {
  const blueprint = asRecord(raw.spatialBlueprint)
  return {
    name: scalarText(raw.name),
    description: factText(raw.description),
    sharedVisualRules: factText(raw.sharedVisualRules),
    spatialBlueprint: {
      layoutPrompt: factText(blueprint.layoutPrompt),
      spatialRules: factText(blueprint.spatialRules),
      materialContinuityRules: factText(blueprint.materialContinuityRules),
      spaces: recordList(blueprint.spaces)
        .map(readSpace)
        .filter(({ id }) => id)
        .slice(0, 20),
    },
    baseSceneName: scalarText(raw.baseSceneName),
    sourceRefs: readSourceRefs(raw.sourceRefs, fallbackTitle),
  }
}

/** Ids are not the model's to give. */
function readState(raw: UnknownRecord): ExtractedSceneAssetState {
  // Members are picked by name, so an id in the model's record never reaches the normalized state.
  const { stateLabel, isBaseState, plotPhase, timeState, productionUse } = raw
  const facts = { spatialArrangement: factText(raw.spatialArrangement), livingStandard: factText(raw.livingStandard) }
  // The two scene names are set after the spread and so replace whatever the normalizing returned
  // for them.
  return {
    ...normalizeSceneAssetState({ stateLabel, isBaseState, plotPhase, timeState, productionUse, ...facts }, ''),
    baseSceneName: scalarText(raw.baseSceneName),
    inheritedFromSceneName: scalarText(raw.inheritedFromSceneName),
  }
}

function readScene(raw: UnknownRecord, fallbackTitle: string, isRoster: boolean): ExtractedScene {
  const sourceRefs = readSourceRefs(raw.sourceRefs, fallbackTitle)
  // Evidence is read as references are, then reduced to four entries without their reasons.
  const evidence = readSourceRefs(raw.evidence, fallbackTitle)
    .slice(0, 4)
    .map(({ chapterTitle, snippet }) => ({ chapterTitle, snippet }))
  const quotedTitles = [...sourceRefs, ...evidence].map(({ chapterTitle }) => chapterTitle)
  // The order matters for `firstSeenTitle`, which falls back to the first entry. With no titles
  // from the model, a quotation from 第二回 and the fallback 第一回, the list is 第二回, 第一回 and the scene
  // is first seen in 第二回.
  const chapterTitles = distinctTexts([...distinctTexts(raw.chapterTitles, 40), ...quotedTitles, fallbackTitle])
  // A roster scene always gets a state, while in other passes a missing one stays missing and is
  // not passed off as a base state. Evidence stands in for absent references. Confidence looks at
  // both kinds of quotation: a claimed 0.9 with neither becomes 0.4.
  return {
    assetCode: scalarText(raw.assetCode),
    generateAssetImage: raw.generateAssetImage !== false,
    name: scalarText(raw.name),
    type: scalarText(raw.type) || '场景',
    description: factText(raw.description) || (isRoster ? ROSTER_SCENE_DESCRIPTION : DEFAULT_SCENE_DESCRIPTION),
    visualDescription: '',
    familyName: scalarText(raw.familyName),
    familyRole: scalarText(raw.familyRole),
    ...((isRoster || isRecord(raw.assetState)) && { assetState: readState(asRecord(raw.assetState)) }),
    firstSeenTitle: scalarText(raw.firstSeenTitle) || (chapterTitles[0] ?? ''),
    chapterTitles,
    tags: distinctTexts(raw.tags, 6),
    sourceRefs: sourceRefs.length ? sourceRefs : evidence.map((quote) => ({ ...quote, reason: DEFAULT_REASON })),
    evidence,
    importance: choice(scalarText(raw.importance), ASSET_IMPORTANCES, 'minor'),
    confidence: readConfidence(raw.confidence, [...sourceRefs, ...evidence]),
  }
}

export const sceneExtractionHandler: AiTaskHandler<'fulltext-scene-extract'> = {
  name: 'fulltext-scene-extract',
  outputType: 'json',
  maxSkills: 1,
  defaultCapabilities: ['worldview'],
  buildPrompt: buildSceneExtractionPrompt,
  // A reply without a usable list throws in `readRosterReply` and so is not taken for a chunk
  // without scenes. The raw counts are taken before nameless entries and the limits shorten the
  // lists, so a caller can tell that something was left out. Scenes are sorted before the cut,
  // which makes those without evidence the first to go; the sort is stable, so the model's order
  // holds within each group.
  normalize(reply, { context }) {
    const { data, pass, marks } = readRosterReply(reply, context, ['scenes', 'sceneFamilies'])
    const fallbackTitle = fallbackChapterTitle(context.chunkText)
    const kept = KEPT[pass] ?? EXTRACTION_LIMITS
    return {
      ...marks,
      rawSceneCount: asList(data.scenes).length,
      rawFamilyCount: asList(data.sceneFamilies).length,
      sceneFamilies: recordList(data.sceneFamilies)
        .map((raw) => readFamily(raw, fallbackTitle))
        .filter(({ name }) => name)
        .slice(0, kept.sceneFamilies),
      scenes: provenFirst(recordList(data.scenes).map((raw) => readScene(raw, fallbackTitle, pass === 'roster')))
        .filter(({ name }) => name)
        .slice(0, kept.scenes),
    }
  },
  texts: textsUnder('description', 'visualDescription', 'sharedVisualRules'),
  // A chunk without any place in it is a proper answer.
  validate: () => true,
  isPartialExtraction,
}

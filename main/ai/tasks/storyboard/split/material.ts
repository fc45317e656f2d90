// What a split is told of the episode, its people and its places. All of it comes from a page and is read anew.

import type { AssetKind } from '@shared/episodes/types'
import { normalizeStoryboardContinuityInput } from '@shared/storyboard/parallel-documents'
import { buildScreenplayStoryboardPlan, buildScreenplayStoryboardRules } from '@shared/storyboard/screenplay-plan'
import type { StoryboardCharacter, StoryboardCharacterContext } from '@shared/storyboard/source-context'
import type { EpisodeAssetEntry, ScriptSplitProjectScene } from '@shared/storyboard/split-context'
import { splitBlock } from '@shared/storyboard/split-prompt'
import type { StoryboardOptions } from '@shared/storyboard/types'
import {
  asList,
  asRecord,
  asText,
  isOneOf,
  isRecord,
  recordList,
  trimmedList,
  trimmedText,
  uniqueBy,
} from '@shared/values'
import type { SplitContext } from './step'

const MAX_CHARACTERS = 100
const MAX_CATALOG_ITEMS = 300
const MAX_NAME_LENGTH = 120
/** The next episode takes up where this text ends; the rest would only cost room. */
const MAX_PREVIOUS_EPISODE_LENGTH = 6000

const ASSET_LABELS: Record<AssetKind, string> = { character: '人物', scene: '场景', prop: '道具' }

const MAX_FURTHER_NAMES = 20
const NAMES_RULE =
  '“人物”字段写明此刻以哪种形象出场，如“林晚（婚纱）”，形象说明里写了从哪一集起的，以它为准；剧情里以另一身份现身、旁人不知其真名的，写那个称呼（另有人叫这个名字时除外），形象照样写明，如“黑衣人（蒙面）”。'

function cleanName(value: unknown, max = MAX_NAME_LENGTH): string {
  return trimmedText(asText(value).replace(/(?![\x80-\x9f])\p{Cc}/gu, ' '), max)
}

function describeCharacter(entry: Record<string, unknown>): StoryboardCharacter {
  const age = asRecord(entry.age)
  const voice = asRecord(entry.voice)
  return {
    characterId: trimmedText(entry.characterId, 200),
    name: trimmedText(entry.name, MAX_NAME_LENGTH),
    role: trimmedText(entry.role, 300),
    age: {
      lifeStage: trimmedText(age.lifeStage, 40),
      description: trimmedText(age.description, 300),
      basis: trimmedText(age.basis, 40),
    },
    performance: trimmedText(entry.performance, 3000),
    voice: {
      baselineTone: trimmedText(voice.baselineTone, 300),
      pace: trimmedText(voice.pace, 120),
      speechHabits: trimmedList(voice.speechHabits, { maxItems: 12, maxLength: 200 }),
    },
  }
}

export function normalizeStoryboardCharacterContext(
  value: unknown,
  allowedNames: readonly string[],
): StoryboardCharacterContext {
  const { characters, relationships } = asRecord(value)
  const rows = recordList(asList(characters).slice(0, MAX_CHARACTERS)).map(describeCharacter)
  const kept = uniqueBy(
    rows.filter(({ name }) => name && allowedNames.includes(name)),
    ({ name }) => name,
  )
  const isKept = (name: string) => kept.some((character) => character.name === name)
  return {
    characters: kept,
    relationships: recordList(asList(relationships).slice(0, MAX_CHARACTERS))
      .map(({ from, to, type, description }) => ({
        from: trimmedText(from, MAX_NAME_LENGTH),
        to: trimmedText(to, MAX_NAME_LENGTH),
        type: trimmedText(type, 120),
        description: trimmedText(description, 1000),
      }))
      .filter(({ from, to }) => isKept(from) && isKept(to)),
  }
}

const furtherNames = (value: unknown) =>
  asList(value)
    .slice(0, MAX_FURTHER_NAMES)
    .map((name) => cleanName(name))
    .filter(Boolean)

export function normalizeEpisodeAssetCatalog(value: unknown): EpisodeAssetEntry[] {
  const entries = recordList(asList(value).slice(0, MAX_CATALOG_ITEMS)).flatMap((entry) => {
    const { kind, name, aliases, formerNames, looks, lookNotes, isNarrator } = entry
    const cleaned = cleanName(name)
    const [called = [], former = [], worn = [], notes = []] = [aliases, formerNames, looks, lookNotes].map(furtherNames)
    const more = {
      ...(called.length > 0 && { aliases: called }),
      ...(former.length > 0 && { formerNames: former }),
      ...(worn.length > 0 && { looks: worn }),
      ...(notes.length > 0 && { lookNotes: notes }),
      ...(isNarrator === true && { isNarrator }),
    }
    return isOneOf(kind, ['character', 'scene', 'prop']) && cleaned ? [{ kind, name: cleaned, ...more }] : []
  })
  return uniqueBy(entries, ({ kind, name }) => `${kind}:${name}`)
}

function buildEpisodeAssetCatalogBlock(context: SplitContext): string {
  const { chapterContentSnapshot, scriptSplitStoryboardContinuity: previous } = context
  const told = asText(chapterContentSnapshot) + asText(asRecord(previous).sourceText)
  const entries = normalizeEpisodeAssetCatalog(context.scriptSplitEpisodeAssets).map(({ formerNames, ...entry }) => {
    // The author has renamed the card, and not yet the script.
    const toldNames = formerNames?.filter((name) => told.includes(name)) ?? []
    return { ...entry, formerNames: toldNames.length > 0 ? toldNames : undefined }
  })
  const lines = entries.map(({ kind, name }) => `${ASSET_LABELS[kind]}：${JSON.stringify(name)}`)
  const selves = entries
    .filter(({ aliases, formerNames, looks, isNarrator }) => aliases || formerNames || looks || isNarrator)
    .map(({ name, aliases, formerNames, looks, lookNotes, isNarrator }) => {
      const narrator = isNarrator && '原文叙述里的“我”就是此人'
      return JSON.stringify({
        姓名: name,
        又称: aliases,
        原文里的旧名: formerNames,
        形象: looks,
        形象说明: lookNotes,
        叙述者: narrator,
      })
    })
  return splitBlock('episode_asset_catalog', [...lines, ...selves, ...(selves.length ? [NAMES_RULE] : [])].join('\n'))
}

/** Whom the storyboard at hand calls by a former name: 罗曼 is 苏荷 by now. */
export function namesSince({ scriptSplitEpisodeAssets, scriptSplitSoftCheckOutput }: SplitContext): string {
  const storyboard = asText(scriptSplitSoftCheckOutput)
  return normalizeEpisodeAssetCatalog(scriptSplitEpisodeAssets)
    .flatMap(({ name, formerNames = [] }) =>
      formerNames.filter((former) => storyboard.includes(former)).map((former) => `分镜里的“${former}”就是“${name}”`),
    )
    .join('；')
}

export function normalizeProjectNameList(value: unknown): string[] {
  const names = asList(value)
    .slice(0, MAX_CATALOG_ITEMS)
    .map((entry) => cleanName(isRecord(entry) ? entry.name : entry))
  return [...new Set(names.filter(Boolean))]
}

export function buildProjectNameCatalogBlock(value: unknown): string {
  const catalog = asRecord(value)
  const characters = normalizeProjectNameList(catalog.characters)
  const scenes = normalizeProjectNameList(catalog.scenes)
  const isEmpty = !characters.length && !scenes.length
  return splitBlock('project_name_catalog', isEmpty ? '' : JSON.stringify({ characters, scenes }))
}

const SCENE_TEXTS = { assetCode: 120, identityKey: 512, familyName: 120, familyRole: 120, stateLabel: 120 } as const
const SCENE_FLAGS = ['isBaseState', 'episodeCandidate'] as const

function readScene(entry: Record<string, unknown>): ScriptSplitProjectScene {
  const texts = Object.entries(SCENE_TEXTS).map(([field, max]) => [field, cleanName(entry[field], max)] as const)
  const flags = SCENE_FLAGS.map((field) => [field, entry[field]] as const)
  return {
    id: cleanName(entry.id, 512),
    name: cleanName(entry.name),
    ...Object.fromEntries(texts.filter(([, text]) => text)),
    ...Object.fromEntries(flags.filter(([, flag]) => typeof flag === 'boolean')),
  }
}

/** Those of the episode. All others stand in the catalog of names: their keys would fill most of the request. */
export function normalizeProjectSceneCatalog(value: unknown): ScriptSplitProjectScene[] {
  const scenes = recordList(value).map(readScene)
  return uniqueBy(
    scenes.filter(({ id, name, episodeCandidate }) => episodeCandidate && id && name),
    ({ id }) => id,
  )
}

const jsonLines = (entries: readonly object[]) => entries.map((entry) => JSON.stringify(entry)).join('\n')

interface DialogueMaterial {
  block: string
  rules: string[]
}

/** The spoken lines of a screenplay, or those of one batch. Throws when it cannot be read. */
export function buildScreenplayDialogue(
  source: string,
  options: StoryboardOptions,
  batchIds?: readonly string[],
): DialogueMaterial {
  const plan = buildScreenplayStoryboardPlan(source, options)
  const dialogue = batchIds ? plan.dialogue.filter(({ id }) => batchIds.includes(id)) : plan.dialogue
  const lines = dialogue.map(({ id, speaker, text, charCount }) => ({ id, speaker, text, charCount }))
  const buckets = batchIds ? [] : plan.dialogueBuckets
  const suggestion = buckets.map(({ slices, charCount }, index) => {
    const ids = slices.map(({ id }) => id)
    return `建议分段 ${index + 1}：${ids[0]}–${ids.at(-1)}（${charCount} 字）`
  })
  const isSilentBatch = batchIds && !lines.length
  const name = plan.dialogueMode === 'verbatim' ? 'screenplay_dialogue_lock' : 'screenplay_dialogue_reference'
  return {
    block: splitBlock(
      name,
      isSilentBatch ? '本批没有台词。' : [jsonLines(lines), ...suggestion].filter(Boolean).join('\n'),
    ),
    rules: buildScreenplayStoryboardRules(plan, options.duration, options.shotPacing),
  }
}

/** How each character acts stands in the character context, by name. */
export function describeOptions({ creative, ...options }: StoryboardOptions): object {
  if (!creative) return options
  const { genre, modules, projectTone } = creative
  return { ...options, creative: { genre, modules, projectTone } }
}

function previousEpisodeBlock(value: unknown): string {
  const previous = normalizeStoryboardContinuityInput(value)
  if (!previous) return ''
  const ending = previous.sourceText.slice(-MAX_PREVIOUS_EPISODE_LENGTH)
  return splitBlock('previous_episode', `标题：${previous.title}\n结尾原文：\n${ending}`)
}

/** For automatic storyboards only. */
export function buildStoryboardMaterial(context: SplitContext): string[] {
  const assets = normalizeEpisodeAssetCatalog(context.scriptSplitEpisodeAssets)
  const names = assets.filter(({ kind }) => kind === 'character').map(({ name }) => name)
  const people = normalizeStoryboardCharacterContext(context.scriptSplitCharacterContext, names)
  const style = trimmedText(context.scriptSplitVisualStyle, MAX_NAME_LENGTH)
  return [
    splitBlock('project_visual_style', style && `${style}。锁定区的载体和画风照它写。`),
    previousEpisodeBlock(context.scriptSplitStoryboardContinuity),
    splitBlock('character_context', people.characters.length ? JSON.stringify(people) : ''),
  ]
}

export function buildCatalogs(context: SplitContext): string[] {
  return [
    buildEpisodeAssetCatalogBlock(context),
    buildProjectNameCatalogBlock(context.scriptSplitProjectNames),
    splitBlock('project_scene_catalog', jsonLines(normalizeProjectSceneCatalog(context.scriptSplitProjectScenes))),
  ]
}

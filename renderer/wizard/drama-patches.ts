// Reads cast and episodes out of a short drama's confirmed stages. A model names the same thing in several ways.

import { isLeftOut } from '@shared/ai/left-out'
import type { CharacterCardDraft } from '@shared/ai/tasks/story'
import { tagsWithForm } from '@shared/characters/asked-form'
import type { OpeningOutlineItem } from '@shared/opening/types'
import { DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET } from '@shared/outline/word-targets'
import { SHORT_DRAMA_DEFAULT_VOLUME_TITLE } from '@shared/stand-ins/outline'
import { UNTOLD_EPISODE_CONFLICT } from '@shared/stand-ins/texts'
import {
  cleanEpisodeTitleBody,
  extractShortDramaEpisodeNumber,
  normalizeShortDramaEpisodeTitle,
} from '@shared/text/episode-titles'
import { UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import {
  asRecord,
  isRecord,
  recordList,
  scalarText,
  scalarTextList,
  trimmedList,
  type UnknownRecord,
  uniqueBy,
} from '@shared/values'
import { CAST_STAGE } from './opening-stages'
import { beginsWithName } from './revise-settled'

/** Its draft is what the author has read and confirmed. */
export interface ConfirmedStage {
  id: string
  title: string
  draftMarkdown: string
  structuredPatch: unknown
  isCut: boolean
}
type Stages = readonly ConfirmedStage[]

const MAX_TAGS = 8
const CONFLICT_LENGTH = 120
const DEFAULT_ROLE = '短剧角色'
const UNTOLD_OUTLINE = '待补充分集集纲。'
/** A pattern, since a draft's episodes may stand in the rows of a table or the items of a list. */
const EPISODE = `(?:第\\s*${UNIT_NUMBER_TOKEN_PATTERN}\\s*集|Episode\\s+\\d+)`
const NAMED_EPISODE = `${EPISODE}[：:、.·\\-—｜|《「“（(\\s].+`
const EPISODE_LINE = new RegExp(`(?:^|\\s)(${NAMED_EPISODE})`, 'i')
/** Where episodes are headed so, 承接 第2集：… is a line of their text. */
const EPISODE_HEADING = new RegExp(`^(?:[#\\s]*(${NAMED_EPISODE})|#+\\s*(${EPISODE})\\s*$)`, 'i')
const PERSON_HEADING = /^(#+)\s*(?:\d+[.、]\s*)?(角色[：:])?\s*([^（(【：:｜|/，,—]+)(?:[（(【]([^）)】]+)[）)】])?/
/** Many models set a heading, or its number, in bold. */
const BOLD_START = /^([#\s]*)\*\*(.+?)\*\*/

export function stringifyDecisionBlock(value: unknown): string {
  if (Array.isArray(value)) return value.map(stringifyDecisionBlock).filter(Boolean).join('\n')
  if (!isRecord(value)) return typeof value === 'boolean' ? String(value) : scalarText(value)
  return Object.entries(value)
    .flatMap(([key, member]) => {
      const text = stringifyDecisionBlock(member)
      return text ? `- ${key}: ${text}` : []
    })
    .join('\n')
}

/** What a stage has settled stands in its patch, or one level down under `decisions`. */
export function decisionSources(structuredPatch: unknown): [UnknownRecord, UnknownRecord] {
  const patch = asRecord(structuredPatch)
  return [patch, asRecord(patch.decisions)]
}

function collectPatchArrays(stages: Stages, keys: readonly string[]): UnknownRecord[] {
  return stages
    .flatMap(({ structuredPatch }) => decisionSources(structuredPatch))
    .flatMap((source) => keys.flatMap((key) => recordList(source[key])))
}

/** An answer that was cut holds half of its last record, and the draft, which comes first, all of it. */
export function completeFromDraft<Entry>(
  listed: readonly Entry[],
  drafted: readonly Entry[],
  isCut: boolean,
  isSame: (entry: Entry, other: Entry) => boolean,
): Entry[] {
  const last = isCut ? listed.at(-1) : undefined
  const whole = listed.filter((entry) => entry !== last || !drafted.some((other) => isSame(entry, other)))
  return [...whole, ...drafted.filter((entry) => !whole.some((other) => isSame(entry, other)))]
}

export function collectCast(stages: Stages) {
  const characters = collectPatchArrays(stages, ['characters', 'characterProfiles', 'mainCharacters']).map((item) => ({
    name: scalarText(item.name ?? item.characterName ?? item.title),
    role: scalarText(item.role ?? item.function ?? item.position) || DEFAULT_ROLE,
    description: describe(item, item.description ?? item.profile ?? item.summary ?? item.bio),
    tags: tagsWithForm(scalarTextList(item.tags, MAX_TAGS), item.form),
  }))
  const organizations = collectPatchArrays(stages, ['organizations', 'forces', 'factions']).map((item) => ({
    name: scalarText(item.name ?? item.title),
    type: scalarText(item.type ?? item.role) || '短剧组织',
    description: describe(item),
    motto: scalarText(item.motto),
  }))
  const ties = collectPatchArrays(stages, ['characterRelationships', 'relationships', 'relations']).map((item) => {
    const { fromName, from, source, toName, to, target, type, intensity, ...told } = item
    return {
      fromName: scalarText(fromName ?? from ?? source),
      toName: scalarText(toName ?? to ?? target),
      type: scalarText(type) || '关系',
      description: describe(told),
      intensity: typeof intensity === 'number' ? intensity : 70,
    }
  })
  const listed = onePerName(characters)
  const { draftMarkdown = '', isCut = false } = stages.find(({ id }) => id === CAST_STAGE) ?? {}
  const drafted = extractPeopleFromMarkdown(draftMarkdown, new Set(isCut ? listed.map(({ name }) => name) : []))
  // A heading may say more than the name.
  const isSame = (one: CharacterCardDraft, other: CharacterCardDraft) =>
    beginsWithName(one.name, other.name) || beginsWithName(other.name, one.name)
  return {
    characters: completeFromDraft(listed, onePerName(drafted), isCut, isSame),
    organizations: onePerName(organizations),
    characterRelationships: ties.filter(({ fromName, toName }) => fromName && toName),
  }
}

function describe(item: UnknownRecord, description: unknown = item.description ?? item.summary): string {
  return stringifyDecisionBlock(description) || stringifyDecisionBlock(item)
}

function onePerName<Named extends { name: string }>(records: Named[]): Named[] {
  return uniqueBy(records, ({ name }) => name).filter(({ name }) => name)
}

/** A title that is numbered already stays as it is. */
export function normalizeEpisodeTitle(title: string, index: number): string {
  if (/^第\d+集[：:]/.test(title)) return title
  // A draft may also part number and name by a full stop, an enumeration comma, a dot, a bar or quotation marks.
  return normalizeShortDramaEpisodeTitle(title, index + 1)
    .replace(/：[、.·｜|]\s*(?=\S)/, '：')
    .replace(/：[《「“](.+)[》」”]$/, '：$1')
}

export function collectEpisodeOutlines(stages: Stages): OpeningOutlineItem[] {
  return collectPatchArrays(stages, ['outlineItems', 'episodeOutlines', 'episodes', 'chapters'])
    .map((item) => ({
      item,
      title: scalarText(item.title ?? item.episodeTitle),
      summary: stringifyDecisionBlock(item.summary ?? item.content ?? item.description),
    }))
    .filter(({ title, summary }) => title || summary)
    .map(({ item, title, summary }, index) => ({
      volumeTitle: scalarText(item.volumeTitle) || SHORT_DRAMA_DEFAULT_VOLUME_TITLE,
      title: normalizeEpisodeTitle(title, index),
      wordTarget: DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET,
      conflict:
        scalarText(item.conflict ?? item.mainEvent) || summary.slice(0, CONFLICT_LENGTH) || UNTOLD_EPISODE_CONFLICT,
      summary: summary || scalarText(item.conflict) || UNTOLD_OUTLINE,
    }))
}

/**
 * The people to whom a draft gives a heading each, marked as it was asked to. Where it marks none, `listed` shows which
 * headings are people's: those of the same level, if the text speaks of somebody called so.
 */
function extractPeopleFromMarkdown(markdown: string, listed: ReadonlySet<string>): CharacterCardDraft[] {
  const lines = markdown.split(/\r?\n/)
  const headings = lines.flatMap((line, position) => {
    const [, marks = '', mark, name = '', role = ''] = PERSON_HEADING.exec(line.replace(/\*\*|[“”「」]/g, '')) ?? []
    return name ? { position, level: marks.length, isMarked: mark !== undefined, name: name.trim(), role } : []
  })
  const levels = new Set(headings.filter(({ name }) => listed.has(name)).map(({ level }) => level))
  const text = lines.filter((line) => !line.startsWith('#')).join('\n')
  return headings
    .filter(({ isMarked, level, name }) => isMarked || (levels.has(level) && text.includes(name)))
    .map(({ position, level, name, role }) => {
      const next = headings.find((other) => other.position > position && other.level <= level)
      const description = lines.slice(position + 1, next?.position).join('\n')
      return { name, role: role.trim() || DEFAULT_ROLE, description: description.trim(), tags: [] }
    })
}

/** One that only says 同上, or that it was left out, is still to be written. */
function readBody(lines: string[]): string {
  const told = lines.filter((line) => !isLeftOut(line))
  return told.join('\n').trim() || (told.length < lines.length ? UNTOLD_OUTLINE : '')
}

/** Of a table or a list with a line for each: the name of an episode, and what its line goes on to tell. */
function readEpisodeLine(line: string, index: number) {
  const [name = '', ...told] = trimmedList(cleanEpisodeTitleBody(line).split(/[｜|：:—]+/))
  const title = normalizeShortDramaEpisodeTitle(name, extractShortDramaEpisodeNumber(line) ?? index + 1)
  return { title, summary: readBody(told) }
}

/** An episode without a body is dropped and takes no number. */
export function extractOutlineItemsFromMarkdown(markdown: string): OpeningOutlineItem[] {
  const episodes: { title: string; body: string[] }[] = []
  const lines = markdown.split(/\r?\n/)
  const titleOf = (pattern: RegExp) => (line: string) => {
    const [, named, numbered] = pattern.exec(line.replace(BOLD_START, '$1$2')) ?? []
    return named ?? numbered
  }
  const titled = titleOf(lines.some(titleOf(EPISODE_HEADING)) ? EPISODE_HEADING : EPISODE_LINE)
  for (const line of lines) {
    const title = titled(line)
    if (title) episodes.push({ title: title.trim(), body: [] })
    else episodes.at(-1)?.body.push(line)
  }
  const written = episodes.map(({ title, body }) => ({ title, summary: readBody(body) }))
  // Behind the last one stands whatever the draft tells next.
  const isOneLineEach = written.length > 1 && written.slice(0, -1).every(({ summary }) => !summary)
  return (isOneLineEach ? episodes.map(({ title }, index) => readEpisodeLine(title, index)) : written)
    .filter(({ summary }) => summary)
    .map(({ title, summary }, index) => {
      const [firstLine = ''] = summary.split('\n')
      return {
        volumeTitle: SHORT_DRAMA_DEFAULT_VOLUME_TITLE,
        title: normalizeEpisodeTitle(title, index),
        wordTarget: DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET,
        conflict: firstLine.replace(/^[-*]\s*/, '').slice(0, CONFLICT_LENGTH) || UNTOLD_EPISODE_CONFLICT,
        summary,
      }
    })
}

// Reads an outline as a model writes it: under labels, as JSON, or as mere prose.

import type { AdaptationDialogueAnchor } from '@shared/adaptation/source-evidence'
import { findJsonObject } from '@shared/ai/extract-json'
import { readDocument } from '@shared/ai/manuscript'
import { readInForm } from '@shared/ai/reply-form'
import { unmarkedLine } from '@shared/ai/reply-values'
import type { FusionEpisodeOutline } from '@shared/fusion/types'
import { withPlainLabels } from '@shared/markdown/lines'
import { tableBlocks } from '@shared/markdown/tables'
import { firstClause, lastSentence } from '@shared/text/clauses'
import { extractUnitHeading } from '@shared/text/headings'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'
import {
  asList,
  asRecord,
  dropUndefined,
  finiteNumber,
  isRecord,
  recordList,
  scalarText,
  scalarTextList,
  textFields,
  type UnknownRecord,
} from '@shared/values'

type Section = 'title' | 'conflict' | 'summary' | 'endingHook' | 'continuityLedger' | 'dialogueAnchors'

const SECTION_ALIASES = new Map<string, Section>([
  ['标题', 'title'],
  ['集标题', 'title'],
  ['title', 'title'],
  ['核心冲突', 'conflict'],
  ['conflict', 'conflict'],
  ['集纲', 'summary'],
  ['章纲', 'summary'],
  ['剧情梗概', 'summary'],
  ['剧情大纲', 'summary'],
  ['摘要', 'summary'],
  ['summary', 'summary'],
  ['结尾钩子', 'endingHook'],
  ['章末钩子', 'endingHook'],
  ['集尾钩子', 'endingHook'],
  ['集末钩子', 'endingHook'],
  ['结尾悬念', 'endingHook'],
  ['钩子', 'endingHook'],
  ['endinghook', 'endingHook'],
  ['连续性账本', 'continuityLedger'],
  ['连续性', 'continuityLedger'],
  ['continuityledger', 'continuityLedger'],
  ['台词锚点', 'dialogueAnchors'],
  ['关键台词', 'dialogueAnchors'],
  ['dialogueanchors', 'dialogueAnchors'],
])

const BRACKETED_LABEL = /^\s*【([^】]*)】\s*[:：]?(.*)$/
const LABELLED_ROW = /^\s*\|([^|]{1,20})\|([^|]*)\|?\s*$/
const LABELLED_LINE = /^\s*([^:：]{1,20})[:：](.*)$/
/** Of a heading the marks are gone by then. */
const LABEL_ALONE = /^\s*(\S{2,12})\s*()$/
const ENGLISH_HEADING = /^(?:episode|chapter)\s*\d+/i
/** episode_31, EP31, 31 */
const BARE_NAME = /^(?:ep(?:isode)?|chapter)?[\s_-]*\d+$/i
const LIST_MARK = /^\s*(?:[-*•]|\d+[.、)）]|[一二三四五六七八九十]+、)\s*/
const LIST_ITEM = /^\s*(?:[-*•]\s|\d+[.、)）])/
/** 林晚：走, 林晚｜走 or 原文｜林晚：走 */
const SPOKEN_LINE = /^(?:(原文|original|改编|adapted)\s*[:：|｜]\s*)?([^:：|｜]{1,24})[:：|｜](.+)$/i
const ORIGINAL = /^(?:原文|original)$/i
const MAX_ANCHORS = 6
/** What the labels ask for, for who answers in JSON all the same. */
const FORM = { title: '', conflict: '', summary: '', endingHook: '', continuityLedger: '', dialogueAnchors: [] }

/** 第31集至第40集 heads a table of them. */
function namesOneEpisode(text: string): boolean {
  const { unit = '', last } = readUnitTitle(text) ?? {}
  return !last && ['集', '章'].includes(unit)
}

const isEpisodeHeading = (line: string) =>
  ENGLISH_HEADING.test(line) || (namesOneEpisode(line) && extractUnitHeading(line, 'short-drama') !== undefined)

const isEpisodeName = (name: string) => BARE_NAME.test(name) || namesOneEpisode(name)

interface LooseOutline {
  episode: UnknownRecord
  continuityLedger: string
}

export function readDialogueAnchor(anchor: UnknownRecord): AdaptationDialogueAnchor {
  return dropUndefined({
    ...textFields(anchor, 'speaker', 'text'),
    mode: ORIGINAL.test(scalarText(anchor.mode)) ? 'original' : 'adapted',
    sourceChapterId: scalarText(anchor.sourceChapterId) || undefined,
    sourceChapterNumber: finiteNumber(anchor.sourceChapterNumber),
    sourceQuote: scalarText(anchor.sourceQuote) || undefined,
  })
}

function readAnchorLine(line: string): AdaptationDialogueAnchor[] {
  const text = line.replace(LIST_MARK, '').trim()
  const parts = text.split(/[|｜]/).flatMap((part) => part.trim() || [])
  const [first = '', second = '', ...others] = parts
  const [, given = '', name = '', said = ''] = SPOKEN_LINE.exec(text) ?? []
  const [mode = '', speaker = '', words = ''] =
    others.length > 0 ? [first, second, others.join('｜')] : [given, name.trim(), said.trim()]
  if (!speaker || !words) return []
  // A quoted line names no chapter, so it is its own proof that the book can be searched for.
  return ORIGINAL.test(mode)
    ? [{ speaker, text: words, mode: 'original', sourceQuote: words }]
    : [{ speaker, text: words, mode: 'adapted' }]
}

export function parseDialogueAnchors(value: unknown): AdaptationDialogueAnchor[] {
  if (typeof value === 'string') return value.split(/\r?\n/).flatMap(readAnchorLine).slice(0, MAX_ANCHORS)
  return asList(value)
    .slice(0, MAX_ANCHORS)
    .flatMap((anchor) => (isRecord(anchor) ? readDialogueAnchor(anchor) : readAnchorLine(scalarText(anchor))))
    .filter(({ text }) => text !== '')
}

function openedSection(written: string): { section: Section; rest: string } | undefined {
  const line = written.replace(LIST_MARK, '')
  for (const form of [BRACKETED_LABEL, LABELLED_ROW, LABELLED_LINE, LABEL_ALONE]) {
    const [, label = '', rest = ''] = form.exec(line) ?? []
    const section = SECTION_ALIASES.get(
      label
        .replace(/\s/g, '')
        .replace(/^本[集章]/, '')
        .toLowerCase(),
    )
    if (section) return { section, rest }
  }
  return undefined
}

/** Some models go on with the next episode, which has an outline of its own. */
function linesOfFirst(lines: readonly string[]): readonly string[] {
  const opened = lines.map(openedSection)
  const isSummary = (one: (typeof opened)[number]) => one?.section === 'summary'
  const [first, last] = [opened.findIndex(isSummary), opened.findLastIndex(isSummary)]
  const next = lines.findIndex((line, at) => {
    const title = opened[at]?.section === 'title' ? opened[at].rest : line
    return at > first && at < last && isEpisodeHeading(title.trim())
  })
  return next < 0 ? lines : lines.slice(0, next)
}

export function parseSectionedEpisode(given: string): LooseOutline {
  const reply = readDocument(given)
  const written = reply.replace(/\r\n?/g, '\n').split('\n')
  const replyLines = linesOfFirst(written.map(unmarkedLine))
  const sections = new Map<Section, string[]>()
  let open: string[] | undefined
  // A list below 集纲： is all part of it, also where an item is called 钩子.
  let holdsList = false
  const lastHook = replyLines.findLastIndex((line) => openedSection(line)?.section === 'endingHook')
  for (const [at, line] of replyLines.entries()) {
    const isItem = LIST_ITEM.test(written[at] ?? '')
    const label = openedSection(line)
    // An outline may call its last beat 钩子 as well.
    const isBeat = label?.section === 'endingHook' && at < lastHook && open && open === sections.get('summary')
    const opened = (isItem && holdsList) || isBeat ? undefined : label
    if (!opened) {
      open?.push(line)
      holdsList &&= isItem || !line.trim()
      continue
    }
    holdsList = opened.section === 'summary' && !isItem && !opened.rest.trim()
    open = sections.get(opened.section) ?? []
    sections.set(opened.section, open)
    if (opened.rest.trim()) open.push(opened.rest)
  }
  const textIn = (section: Section) => (sections.get(section) ?? []).join('\n').trim()

  const start = replyLines.findIndex((line) => line.trim())
  const firstLine = replyLines[start]?.trim() ?? ''
  const heading = isEpisodeHeading(firstLine) ? firstLine : ''
  const isHeaded = heading !== '' && !/[，。！？]/.test(heading)
  const summary =
    textIn('summary') ||
    (isHeaded &&
      written
        .slice(start + 1)
        .join('\n')
        .trim()) ||
    reply.trim()
  return {
    episode: {
      title: textIn('title').split('\n', 1)[0] || heading,
      conflict: (textIn('conflict') || firstClause(summary)).slice(0, 600),
      summary,
      endingHook: textIn('endingHook') || lastSentence(summary),
      dialogueAnchors: parseDialogueAnchors(textIn('dialogueAnchors')),
    },
    continuityLedger: textIn('continuityLedger'),
  }
}

/** Outlines that stand below a heading each. */
export function parseHeadedEpisodes(given: string): { episodes: UnknownRecord[]; continuityLedger: string } {
  const lines = readDocument(given).split(/\r?\n/).map(unmarkedLine)
  const starts = lines.flatMap((line, at) => (isEpisodeHeading(line.trim()) ? at : []))
  const parts = starts.map((start, at) => ({
    title: lines[start]?.trim(),
    ...parseSectionedEpisode(lines.slice(start + 1, starts[at + 1]).join('\n')),
  }))
  return {
    episodes: parts.map(({ title, episode }) => ({ ...episode, title })),
    continuityLedger: parts.at(-1)?.continuityLedger ?? '',
  }
}

const saysSomething = ({ title, conflict, summary }: UnknownRecord) =>
  [title, conflict, summary].some((text) => scalarText(text) !== '')

const ENTRY_FORM = { episodeNumber: 0, ...FORM, wordTarget: '' }

/** `name` stands before the outline, and may be all that tells its number or title. */
function namedOutline(name: string, value: UnknownRecord): UnknownRecord {
  const entry = readInForm(value, ENTRY_FORM)
  if (!isEpisodeName(name)) return entry
  const [number] = /\d+$/.exec(name) ?? [name]
  return { episodeNumber: number, ...entry, title: scalarText(entry.title) || (number === name ? name : '') }
}

const hasSummary = ({ summary }: UnknownRecord) => scalarText(summary) !== ''

const textOfCell = (cell: string) => unmarkedLine(cell.replace(/<br\s*\/?>/gi, '\n'))

/** Outlines that are the rows of a table. */
export function parseEpisodeRows(given: string): { episodes: UnknownRecord[]; continuityLedger: string } {
  const reply = withPlainLabels(readDocument(given))
  const tables = tableBlocks(reply)
  const episodes = tables.flatMap(({ header, rows }) =>
    rows.map((row) => {
      const cells = row.map(textOfCell)
      return namedOutline(
        cells[0] ?? '',
        Object.fromEntries(cells.map((cell, at) => [textOfCell(header[at] ?? ''), cell])),
      )
    }),
  )
  const { continuityLedger } = parseSectionedEpisode(reply.slice(tables.at(-1)?.end))
  return { episodes: episodes.filter(hasSummary), continuityLedger }
}

/** Outlines under the names of their episodes: {"第31集": {…}, "第32集": {…}} */
function keyedEpisodes(record: UnknownRecord): UnknownRecord[] {
  const episodes = Object.entries(record)
    .filter(([key]) => isEpisodeName(key))
    .map(([key, value]) => namedOutline(key, isRecord(value) ? value : { summary: value }))
    .filter(hasSummary)
  const [inner, ...others] = Object.values(record).filter(isRecord)
  // What an outline holds under numbers are its scenes.
  const isAround = episodes.length === 0 && others.length === 0 && !hasSummary(readInForm(record, ENTRY_FORM))
  return inner && isAround ? keyedEpisodes(inner) : episodes
}

/** Those of a list, each by its name, or the only one. */
export function episodesIn(record: UnknownRecord, listed: readonly UnknownRecord[]): UnknownRecord[] {
  // Its lines may be the only list of an outline that stands alone.
  const outlines = listed.filter((entry) => saysSomething(entry) || entry.episodeNumber !== undefined)
  const found = [outlines, listed.flatMap(keyedEpisodes), keyedEpisodes(record)]
  return found.find((episodes) => episodes.length > 0) ?? [readInForm(record, ENTRY_FORM)].filter(hasSummary)
}

/** The outline within a record, around which 集纲 or 第3集 may stand. */
function outlineIn(record: UnknownRecord): UnknownRecord {
  const texts = Object.fromEntries(Object.entries(record).filter(([, value]) => !isRecord(value)))
  const inner = [record.episode, ...recordList(record.episodes), ...Object.values(record)].find(isRecord)
  return readInForm(inner && !saysSomething(readInForm(texts, FORM)) ? inner : record, FORM)
}

export function parseLooseFusionEpisode(reply: string): LooseOutline {
  const record = findJsonObject(reply)
  const episode = record && outlineIn(record)
  if (!episode || !saysSomething(episode)) return parseSectionedEpisode(reply)
  return { episode, continuityLedger: scalarText(record.continuityLedger) || scalarText(episode.continuityLedger) }
}

/** Some models write it as 第3集, or in the title alone. */
function readEpisodeNumber({ episodeNumber, title }: UnknownRecord): number {
  const written = `${scalarText(episodeNumber)} ${scalarText(title)}`
  return finiteNumber(episodeNumber) || extractNumberedUnit(written, '集') || extractNumberedUnit(written, '章') || 0
}

/** The members that outlines have in every form; their anchors are read by the caller's own rule. */
export function readOutline(
  value: unknown,
  readAnchors: (anchors: unknown) => AdaptationDialogueAnchor[],
): FusionEpisodeOutline {
  const episode = asRecord(value)
  return {
    episodeNumber: readEpisodeNumber(episode),
    ...textFields(episode, 'title', 'wordTarget', 'conflict', 'summary', 'endingHook'),
    sourceEvidenceRefs: scalarTextList(episode.sourceEvidenceRefs),
    dialogueAnchors: readAnchors(episode.dialogueAnchors),
  }
}

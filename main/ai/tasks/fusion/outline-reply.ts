// Reads an outline as a model writes it: under labels, as JSON, or as mere prose.

import type { AdaptationDialogueAnchor } from '@shared/adaptation/source-evidence'
import { findJsonObject } from '@shared/ai/extract-json'
import { readDocument } from '@shared/ai/manuscript'
import { readInForm } from '@shared/ai/reply-form'
import { unmarkedLine } from '@shared/ai/reply-values'
import type { FusionEpisodeOutline } from '@shared/fusion/types'
import { firstClause, lastSentence } from '@shared/text/clauses'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import {
  asList,
  asRecord,
  dropUndefined,
  finiteNumber,
  isRecord,
  recordList,
  scalarText,
  scalarTextList,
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
  ['本集集纲', 'summary'],
  ['剧情大纲', 'summary'],
  ['摘要', 'summary'],
  ['summary', 'summary'],
  ['结尾钩子', 'endingHook'],
  ['章末钩子', 'endingHook'],
  ['集尾钩子', 'endingHook'],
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
const LABELLED_LINE = /^\s*([^:：]{1,20})[:：](.*)$/
/** Of a heading the marks are gone by then. */
const LABEL_ALONE = /^\s*(\S{2,12})\s*()$/
const EPISODE_HEADING = /^(?:第\s*\d+\s*[集章]|(?:episode|chapter)\s*\d+)/i
const LIST_MARK = /^\s*(?:[-*•]|\d+[.、)）]|[一二三四五六七八九十]+、)\s*/
/** 林晚：走, 林晚｜走 or 原文｜林晚：走 */
const SPOKEN_LINE = /^(?:(原文|original|改编|adapted)\s*[:：|｜]\s*)?([^:：|｜]{1,24})[:：|｜](.+)$/i
const ORIGINAL = /^(?:原文|original)$/i
const MAX_ANCHORS = 6
/** What the labels ask for, for who answers in JSON all the same. */
const FORM = { title: '', conflict: '', summary: '', endingHook: '', continuityLedger: '', dialogueAnchors: [] }

export interface LooseOutline {
  episode: UnknownRecord
  continuityLedger: string
}

export function readDialogueAnchor(anchor: UnknownRecord): AdaptationDialogueAnchor {
  return dropUndefined({
    speaker: scalarText(anchor.speaker),
    text: scalarText(anchor.text),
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
  for (const form of [BRACKETED_LABEL, LABELLED_LINE, LABEL_ALONE]) {
    const [, label = '', rest = ''] = form.exec(line) ?? []
    const section = SECTION_ALIASES.get(label.trim().toLowerCase())
    if (section) return { section, rest }
  }
  return undefined
}

export function parseSectionedEpisode(given: string): LooseOutline {
  const reply = readDocument(given)
  const replyLines = reply.replace(/\r\n?/g, '\n').split('\n').map(unmarkedLine)
  const sections = new Map<Section, string[]>()
  let open: string[] | undefined
  for (const line of replyLines) {
    const opened = openedSection(line)
    if (!opened) {
      open?.push(line)
      continue
    }
    open = sections.get(opened.section) ?? []
    sections.set(opened.section, open)
    if (opened.rest.trim()) open.push(opened.rest)
  }
  const textIn = (section: Section) => (sections.get(section) ?? []).join('\n').trim()

  const summary = textIn('summary') || reply.trim()
  const firstLine = replyLines.map((line) => line.trim()).find(Boolean) ?? ''
  return {
    episode: {
      title: textIn('title') || (EPISODE_HEADING.test(firstLine) ? firstLine : ''),
      conflict: (textIn('conflict') || firstClause(summary)).slice(0, 600),
      summary,
      endingHook: textIn('endingHook') || lastSentence(summary),
      dialogueAnchors: parseDialogueAnchors(textIn('dialogueAnchors')),
    },
    continuityLedger: textIn('continuityLedger'),
  }
}

export function parseLooseFusionEpisode(reply: string): LooseOutline {
  const record = findJsonObject(reply)
  if (!record) return parseSectionedEpisode(reply)
  const given = isRecord(record.episode) ? record.episode : (recordList(record.episodes)[0] ?? record)
  const episode = readInForm(given, FORM)
  const saysSomething = [episode.title, episode.conflict, episode.summary].some((text) => scalarText(text) !== '')
  if (!saysSomething) return parseSectionedEpisode(reply)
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
    title: scalarText(episode.title),
    wordTarget: scalarText(episode.wordTarget),
    conflict: scalarText(episode.conflict),
    summary: scalarText(episode.summary),
    endingHook: scalarText(episode.endingHook),
    sourceEvidenceRefs: scalarTextList(episode.sourceEvidenceRefs),
    dialogueAnchors: readAnchors(episode.dialogueAnchors),
  }
}

// Readers of an automatic storyboard for its unit prompts. Fenced code is never searched.
import { maskMarkdownFencedCode, unfencedLines } from '../../markdown/lines'
import { tableBlocks } from '../../markdown/tables'
import { STORYBOARD_SHOT_TABLE_HEADERS } from '../shots'
import { storyboardDuration } from '../timeline'
import { comparableAssetName } from './mentions'

export interface StoryboardTransitionAnchors {
  leadIn: string
  performance: string
  lighting: string
  leadOut: string
}

export type StoryboardTableShot = Record<'number' | 'duration' | 'camera' | 'action' | 'audio', string>

interface StoryboardShotTable {
  shots: StoryboardTableShot[]
  malformedRows: { rowNumber: number; cellCount: number }[]
  hasTable: boolean
}

const HEADING_MARKS = /^[ \t]*#{1,6}[ \t]/
const GLOBAL_OBJECTS = ['全局', '全片', '整体视觉', '视觉基线', '全局视觉']
const ANCHOR_FIELD = /(?:^|[；;])\s*(人物表演|光影与摄像)\s*[：:]/

/** Wider than the grammar's rule: no form of a self-check may end up in the last unit's prompt. */
export function isStoryboardSelfCheckHeading(line: string): boolean {
  if (/^\s*#{1,6}[ \t]+视频编号\s*[\d０-９]/.test(line)) return false
  const title = line
    .trim()
    .replace(/^#{1,6}[ \t]+/, '')
    .replace(/^(\*\*|__)(.*)\1$/, '$2')
    .replace(/^【(.*)】$|^\[(.*)\]$/, '$1$2')
    .replace(/^\d{1,3}[.．、]\s*/, '')
  return /^[\p{L}\p{N}· ]{0,24}自检(?:（.*）)?[：:]?$/u.test(title)
}

export function stripStoryboardSelfCheck(content: string, firstVideoOffset: number): string {
  const heading = unfencedLines(content).find(
    ({ text, offset }) => offset >= firstVideoOffset && isStoryboardSelfCheckHeading(text),
  )
  return heading ? content.slice(0, heading.offset).trimEnd() : content
}

/** The text between the heading of that title, which may be numbered, and the next heading of any level. */
export function markdownSection(content: string, title: string): string {
  const lines = unfencedLines(content)
  const heading = lines.find(({ text }) => /^\s*#{1,6}\s*(?:\d+\.\s*)?(.*)/.exec(text)?.[1]?.trim() === title)
  if (!heading) return ''
  const next = lines.find(({ text, offset }) => offset > heading.offset && HEADING_MARKS.test(text))
  return content.slice(heading.end, next?.offset).trim()
}

export function markdownFieldLines(section: string, labels: readonly string[]): string[] {
  return section.split('\n').flatMap((line) => {
    const [, label = '', value = ''] = /^[-*]?([^：:]+)[：:](.*)/.exec(line.trim())?.map((part) => part.trim()) ?? []
    return value && labels.includes(label) ? `${label}：${value}` : []
  })
}

/** Without emphasis, "@" and notes in parentheses. */
export function normalizeStoryboardName(name: string): string {
  return name.replace(/[*`@]|[（(][^（()）]*[）)]/g, '').trim()
}

const noteIn = (name: string) => comparableAssetName(/[（(]([^（()）]*)[）)]\s*$/.exec(name)?.[1] ?? '')

/**
 * The rows of the lock table that hold for the whole film or for one of the named characters and props. 陈秀英（十岁） wears
 * what her own row says, and what that of 陈秀英 does only where she has none.
 */
export function storyboardContinuityLocks(rows: readonly string[][], names: readonly string[]): string[] {
  const objects = rows.map(([object = '']) => ({ object, key: comparableAssetName(normalizeStoryboardName(object)) }))
  const meant = names.flatMap((name) => {
    const bare = comparableAssetName(normalizeStoryboardName(name))
    const own = objects.filter(
      ({ key }) => bare && (key === bare || key.startsWith(`${bare}:`) || key.endsWith(`:${bare}`)),
    )
    const sameNote = own.filter(({ object }) => noteIn(object) === noteIn(name))
    const plain = own.filter(({ object }) => !noteIn(object))
    return [sameNote, plain, own].find(({ length }) => length > 0) ?? []
  })
  return rows.flatMap(([object = '', state], at) => {
    const applies = GLOBAL_OBJECTS.includes(normalizeStoryboardName(object)) || meant.some((row) => row === objects[at])
    return applies && state !== undefined ? `${object}：${state}` : []
  })
}

/** The five-column table of older documents. */
export function parseStoryboardShots(segment: string): StoryboardShotTable {
  const table = tableBlocks(segment).find(({ header }) => header.join('|') === STORYBOARD_SHOT_TABLE_HEADERS.join('|'))
  const result: StoryboardShotTable = { shots: [], malformedRows: [], hasTable: Boolean(table) }
  for (const [index, cells] of table?.rows.entries() ?? []) {
    const [number, duration = '', camera, action, audio = ''] = cells
    const isComplete = cells.length === STORYBOARD_SHOT_TABLE_HEADERS.length && storyboardDuration(duration)
    if (isComplete && number && camera && action) result.shots.push({ number, duration, camera, action, audio })
    else result.malformedRows.push({ rowNumber: index + 1, cellCount: cells.length })
  }
  return result
}

export function extractStoryboardTransitionAnchors(segment: string): StoryboardTransitionAnchors {
  const masked = maskMarkdownFencedCode(segment)
  const incoming = /^[ \t]*←承上[ \t]*[：:]?(.*)/m.exec(masked)?.[1] ?? ''
  // The text before the first field, then label and value in turn.
  const [leadIn = '', ...fields] = incoming.split(ANCHOR_FIELD).map((part) => part.trim())
  const field = (label: string) =>
    (fields.find((_, index) => index % 2 === 1 && fields[index - 1] === label) ?? '').replace(/[；;]$/, '')
  return {
    leadIn,
    performance: field('人物表演'),
    lighting: field('光影与摄像'),
    leadOut: /^[ \t]*←衔接至[ \t]*[：:]?(.*)/m.exec(masked)?.[1]?.trim() ?? '',
  }
}

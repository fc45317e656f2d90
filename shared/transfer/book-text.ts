// The whole book as one text file, and the way back from such a file.
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { leavingTitle, underHeadingOf } from '@shared/chapters/heading'
import type { ProjectKind } from '@shared/projects/types'
import { readSceneHeading } from '@shared/screenplay/scene-heading'
import { withoutIndents } from '@shared/text/editor-html'
import { withoutOuterBlankLines } from '@shared/text/plain-text'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from '@shared/text/unit-numbers'
import { findUnitTitle } from '@shared/text/unit-titles'
import { unitWordsOf } from '@shared/text/unit-words'
import { indentParagraphs, leavingText } from './leaving-text'
import type { BookExportVersion } from './types'

export interface BookExportChapter {
  volumeId: string
  title: string
  content: string
  humanizedContent?: string
}

export interface BookExportInput {
  projectTitle: string
  projectKind: ProjectKind
  version: BookExportVersion
  volumes: readonly { id: string; title: string }[]
  chapters: readonly BookExportChapter[]
}

export const BOOK_VERSION_LABELS: Record<BookExportVersion, string> = { original: '原版', humanized: '去 AI 版' }

const CHAPTER_END = '-'.repeat(48)
/**
 * Unlike a row of dashes in the story, it stands between two empty lines. Who wrote on around it may have used one up:
 * then the title below it tells, or that it is the last one.
 */
const CHAPTER_ENDS = new RegExp(
  `^${CHAPTER_END}$(?:(?<=\\n\\n.*)(?=\\n\\n)|(?=\\n\\n(?:## .*\\n\\n)?.+\\n\\n)|(?![\\s\\S]*?^${CHAPTER_END}$))`,
  'm',
)
const NO_TEXT = '（暂无正文内容）'
const FILE_HEAD = new RegExp(`^# .*\\n版本：(?:${Object.values(BOOK_VERSION_LABELS).join('|')})(?:\\n|$)`)

export function hasHumanizedContent({ humanizedContent }: Pick<BookExportChapter, 'humanizedContent'>): boolean {
  return /\S/.test(humanizedContent ?? '')
}

export function resolveBookExportChapterContent(chapter: BookExportChapter, version: BookExportVersion): string {
  const { content, humanizedContent = '' } = chapter
  return version === 'humanized' && hasHumanizedContent(chapter) ? underHeadingOf(content, humanizedContent) : content
}

export function buildBookExportText({ projectTitle, projectKind, version, volumes, chapters }: BookExportInput) {
  const words = unitWordsOf(projectKind)
  const volumeTitles = new Map(volumes.map(({ id, title }) => [id, title.trim()]))
  const lines = [`# ${projectTitle.trim() || '砚舟写作导出'}`, `版本：${BOOK_VERSION_LABELS[version]}`, '']
  let lastVolumeId = ''
  for (const [index, chapter] of chaptersOfBook(chapters).entries()) {
    if (chapter.volumeId && chapter.volumeId !== lastVolumeId) {
      lines.push(`## ${volumeTitles.get(chapter.volumeId) || `未命名${words.volume}`}`, '')
      lastVolumeId = chapter.volumeId
    }
    const content = resolveBookExportChapterContent(chapter, version)
    const title = leavingTitle({ ...chapter, content }).trim() || `第${index + 1}${words.counter}：未命名${words.unit}`
    const body = leavingText({ title, content, isProse: projectKind === 'novel' })
    lines.push(title, '', body || NO_TEXT, '', CHAPTER_END, '')
  }
  return lines.join('\n')
}

/** Whether its paragraphs are indented. An author who has added one to the file may have left that out. */
function isIndented(lines: readonly string[]): boolean {
  const paragraphs = lines.filter((line) => line.trim())
  return paragraphs.filter((line) => indentParagraphs(line) !== line).length < paragraphs.length / 2
}

const NAME = '(?:[^\\t\\n]{0,30}[^。\\t\\n])?$'
const ADDED_TITLE = new RegExp(
  `(?:\\n+${CHAPTER_END})?\\n+(?<!^## .*\\n+)(?=## |第\\s*${NUMBER}\\s*[章回]${NAME})`,
  'm',
)

/** Who sets a chapter between others may leave out the row of dashes. Its title stands at the margin, unlike the story. */
const splitAtTitles = (block: string): string[] =>
  isIndented(block.split('\n')) ? block.trim().split(ADDED_TITLE) : [block]

/**
 * Its title stands below a row of dashes, or is set apart in a script that has no empty lines between its own. Right below
 * another title, a script begins with it.
 */
const EPISODE_START = new RegExp(
  [
    `\\n(?<!\\n\\n|(?:${CHAPTER_END}|(?<![^]))\\n*(?:## .*\\n+)?.+\\n)(?:(\\n*${CHAPTER_END}\\n+|(?<=.\\n.+\\n)\\n+(?=(?:## .*\\n+)?.+\\n\\n+.+\\n+(?!${CHAPTER_END}).))|\\n*)`,
    `((?:## .*\\n+)?第\\s*${NUMBER}\\s*集${NAME})(?=\\n+(.*))`,
  ].join(''),
  'gm',
)

/**
 * The text with the rows of dashes that it lacks between episodes. All of a script stands at the margin, also what a
 * television says (第9集：他是谁？), so an added episode goes on with the numbers, and if nothing parts it from the one
 * before, its first scene stands right below its title.
 */
function withEpisodeEnds(text: string): string {
  let last: number | undefined
  return text.replace(EPISODE_START, (start: string, gap = '', title: string, below: string) => {
    const { number = 0 } = findUnitTitle(title, '集') ?? {}
    const { number: scene = '' } = readSceneHeading(below.normalize('NFKC')) ?? {}
    const isParted = gap ? !scene.startsWith(`${number - 1}-`) : /^(?:\d+-)?[1一]$/.test(scene)
    const isAdded = isParted && (number === last || number - 1 === last)
    if (isAdded || last === undefined || gap.includes(CHAPTER_END)) last = number
    return isAdded || gap.includes(CHAPTER_END) ? `\n\n${CHAPTER_END}\n\n${title}` : start
  })
}

/**
 * The chapters of a file that `buildBookExportText` wrote, whatever their titles and first words are; `rest` is what
 * was added after the last of them. Nothing for any other text.
 */
export function readBookExportText(text: string) {
  const head = FILE_HEAD.exec(text)?.[0]
  if (!head) return undefined
  let volumeTitle: string | undefined
  const end = Math.max(text.lastIndexOf(CHAPTER_END), head.length)
  const blocks = (withEpisodeEnds(text.slice(head.length, end)) + text.slice(end)).split(CHAPTER_ENDS)
  const rest = (blocks.pop() ?? '').trim()
  const chapters = blocks.flatMap(splitAtTitles).flatMap((block) => {
    const [title = '', ...lines] = block
      .trim()
      .replace(/^## (.*)\n+/, (_, title: string) => {
        volumeTitle = title.trim()
        return ''
      })
      .split('\n')
    const text = withoutOuterBlankLines(lines.join('\n'))
    // Files of older releases have no indents but those that an author has typed.
    const content = isIndented(lines) ? withoutIndents(text) : text
    return title ? [{ title: title.trim(), content: content === NO_TEXT ? '' : content, volumeTitle }] : []
  })
  return { chapters, rest }
}

// A finished episode outline (集纲): the plot of a short drama, told episode by episode.
import { withoutWhitespace } from '@shared/text/plain-text'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from '@shared/text/unit-numbers'
import { BEFORE_NAME } from '@shared/text/unit-titles'
import { tellEpisodes } from '@shared/transfer/outer-lines'
import { spreadOutlineTables } from '@shared/transfer/outline-tables'
import { extractEpisodeNumberFromFileName, parseEpisodeNumberToken } from './episode-numbers'

export interface ImportedEpisodeOutline {
  episodeNumber: number
  /** 第3集, or 第3集：归来. */
  title: string
  /** With its heading line. */
  content: string
  /** Without white space. */
  characterCount: number
}

interface EpisodeHeading {
  episodeNumber: number
  title: string
}

/** Tells by which rules the episodes of a work were found. */
const EPISODE_OUTLINE_PARSER_VERSION = 'prefix-v2'

const BLANK = '[^\\S\\n]'
/** A pattern, since whole books are searched for such lines. 第3集的伏笔 and 第3集团军 open a sentence, and no episode. */
const EPISODE_MARK = `^(?:${BLANK}|[#*【>•+-]|[0-9]{1,4}[.、)）]){0,200}(?:第${BLANK}*(${NUMBER})${BLANK}*集(?![的团])|(?:Episode|EP)(?:${BLANK}|[.-]){0,200}([0-9０-９]+))`
const EPISODE_HEADING_PREFIX_RE = new RegExp(`${EPISODE_MARK}[\\s:：.．·、*】–—－-]*`, 'i')
/** 第1集结尾：… and 第11集开始付费 run on behind the number. */
const SET_APART = new RegExp(`${EPISODE_MARK}(?![\\p{L}\\p{N}])`, 'iu')
const LISTED = /^\s*(?:[>•+-]|\d{1,4}[.、)）])/
/** The lines of a text that begin as the heading of an episode does. */
export const EPISODE_HEADINGS = new RegExp(`${EPISODE_MARK}.*$`, 'gim')
const SENTENCE_MARK = /[。！？!?；;]/
const MAX_INLINE_TITLE_LENGTH = 32

export function parseEpisodeHeading(line: string): EpisodeHeading | undefined {
  const match = EPISODE_HEADING_PREFIX_RE.exec(line)
  const episodeNumber = match && parseEpisodeNumberToken(match[1] ?? match[2] ?? '')
  if (!episodeNumber) return undefined
  const name = line.slice(match[0].length).replaceAll('**', '').replace(BEFORE_NAME, '')
  const inlineTitle = name.replace(/(?<![\s*】])[\s*】]+$/, '')
  const isTitle = inlineTitle && inlineTitle.length <= MAX_INLINE_TITLE_LENGTH && !SENTENCE_MARK.test(inlineTitle)
  return { episodeNumber, title: `第${episodeNumber}集${isTitle ? `：${inlineTitle}` : ''}` }
}

function episodeOf(heading: EpisodeHeading, text: string): ImportedEpisodeOutline {
  const content = text.trim()
  return { ...heading, content, characterCount: withoutWhitespace(content).length }
}

interface FoundHeading {
  heading: EpisodeHeading
  start: number
}

/** A line that only speaks of an episode gives way to that episode's own heading. In a list it is none beside more headings. */
function findHeadings(lines: readonly string[]): FoundHeading[] {
  const found = lines.flatMap((line, start) => {
    const heading = parseEpisodeHeading(line)
    return heading ? [{ heading, start, isSetApart: SET_APART.test(line), isListed: LISTED.test(line) }] : []
  })
  const setApart = found.filter(({ isSetApart }) => isSetApart)
  const areListed = setApart.filter(({ isListed }) => isListed).length > setApart.length / 2
  const named = new Set(setApart.map(({ heading }) => heading.episodeNumber))
  return found.filter(({ heading, isSetApart, isListed }) =>
    isSetApart ? areListed || !isListed : !named.has(heading.episodeNumber) && !(isListed && named.size > 0),
  )
}

/** In ascending order, with every line of the text in one of them. Fails when an episode stands there twice. */
export function parseEpisodeOutlineDocument(rawText: string, fileName = ''): ImportedEpisodeOutline[] {
  const text = rawText.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  if (!text.trim()) return []
  const lines = text.split('\n')
  const headings = new Map(findHeadings(lines).map(({ heading, start }) => [start, heading]))
  if (headings.size === 0) {
    const spread = spreadOutlineTables(text)
    if (spread !== text) return parseEpisodeOutlineDocument(spread, fileName)
    const episodeNumber = extractEpisodeNumberFromFileName(fileName)
    return episodeNumber ? [episodeOf({ episodeNumber, title: `第${episodeNumber}集` }, text)] : []
  }

  const told = tellEpisodes(lines, new Map([...headings].map(([at, { episodeNumber }]) => [at, episodeNumber])))
  let above = told.get(-1)?.trim()
  const episodes = new Map<number, ImportedEpisodeOutline>()
  for (const [at, own] of told) {
    const heading = headings.get(at)
    if (!heading) continue
    const { episodeNumber } = heading
    if (episodes.has(episodeNumber)) throw new Error(`集纲中出现重复集数：第${episodeNumber}集。请合并后重新导入。`)
    episodes.set(episodeNumber, episodeOf(heading, above ? `${above}\n\n${own}` : own))
    above = ''
  }
  return [...episodes.values()].sort((a, b) => a.episodeNumber - b.episodeNumber)
}

/** What a work says of its outline. */
export function outlineFacts(episodes: readonly ImportedEpisodeOutline[]) {
  return {
    chapterCount: episodes.length,
    characterCount: episodes.reduce((sum, { characterCount }) => sum + characterCount, 0),
    episodeOutlineParserVersion: EPISODE_OUTLINE_PARSER_VERSION,
  }
}

export const importedOutlineNotes = ({ length }: readonly ImportedEpisodeOutline[]) =>
  `已无损导入 ${length} 集情节块，后台将自动生成每十集情节块。`

const signatureOf = (episodes: readonly ImportedEpisodeOutline[]) =>
  JSON.stringify(episodes.map(({ episodeNumber, content }) => [episodeNumber, content]))

/** Reads the stored text anew, since the host that imported it may still run an older version of this parser. */
export function reconcileImportedEpisodeOutlines(
  rawText: string,
  fileName: string,
  imported: readonly ImportedEpisodeOutline[],
) {
  const episodes = parseEpisodeOutlineDocument(rawText, fileName)
  if (episodes.length === 0) {
    throw new Error('导入后的原文复核没有识别到分集，请检查“第1集 / EP01 / Episode 1”等分集标记')
  }
  return { episodes, correctedImportedResult: signatureOf(episodes) !== signatureOf(imported) }
}

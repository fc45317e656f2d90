// An episode outline that the author pastes is kept word for word: no model gets to summarize it.
import { extractEpisodeKey } from '@shared/assistant/episode-key'
import { findOutlineByTitle } from '@shared/assistant/named-records'
import { createEmptySettingProposalDraft } from '@shared/assistant/proposals'
import type { GlobalAssistantProposal, OutlineCreate } from '@shared/assistant/types'
import type { ProjectRecord } from '@shared/projects/types'
import { isForeign } from '@shared/text/language'
import { collapseWhitespace } from '@shared/text/plain-text'
import {
  ENGLISH_NUMBER,
  extractNumberedUnit,
  NO_OTHER_WORD,
  parseUnitNumberToken,
  UNIT_NUMBER_TOKEN_PATTERN,
} from '@shared/text/unit-numbers'
import { tellEpisodes } from '@shared/transfer/outer-lines'
import { extractOutlineConflict } from '@shared/transfer/outline-units'
import { cutText, groupBy } from '@shared/values'

type Project = Pick<ProjectRecord, 'projectKind' | 'dramaMode'>
type Titled = { title: string }

const MAX_TITLE_PART_LENGTH = 28
const MAX_TITLE_IN_WORDS = 60
const LIST_MARK = String.raw`(?:#{1,6}\s*)?(?:[-*•]\s*)?(?:[0-9０-９]+[.、]\s*)?(?:\*\*|【)?`
/** Patterns, since a pasted outline may begin within a line: 导入 第1集：… */
const CHINESE = String.raw`第\s*(${UNIT_NUMBER_TOKEN_PATTERN})\s*${NO_OTHER_WORD}集`
const ENGLISH = String.raw`Episode\s+(${ENGLISH_NUMBER})`
const NUMBERED = `${LIST_MARK}(?:${CHINESE}|${ENGLISH})`
const AFTER_NUMBER = String.raw`\s：:、.．·|｜\-—–《「『【】（(*`
const TITLE_PARTS = new RegExp(String.raw`^${NUMBERED}[：:、，,.．·|｜\-—–\s]*(.*)`, 'i')

function headingPatterns(afterNumber: string) {
  const heading = `${NUMBERED}(?=[${afterNumber}]|$)`
  return {
    first: new RegExp(String.raw`(?:^[^\S\n]*|[：:]\s*)(?=${heading})`, 'm'),
    /** 导入 第1集：…, with the next episode on a line of its own. */
    asked: new RegExp(String.raw`(?:导入|录入|写入|保存)[^\S\n]*(?=${heading})`),
    line: new RegExp(String.raw`^\s*${heading}`),
  }
}
/** 第1-3集：…: the heading of a part, or all that there is of these episodes. */
const SEVERAL_EPISODES = new RegExp(
  String.raw`^\s*${LIST_MARK}第\s*(${UNIT_NUMBER_TOKEN_PATTERN})\s*[-~～—–至到、和]\s*第?\s*${UNIT_NUMBER_TOKEN_PATTERN}\s*集(?=[${AFTER_NUMBER}]|$)`,
  'gm',
)
/** 第3集写得太散 is a sentence about an episode, and no outline of it. */
const HEADINGS = headingPatterns(AFTER_NUMBER)
/** So is 第3集，节奏太慢, unless the author has announced an outline. */
const ANNOUNCED_HEADINGS = headingPatterns(`${AFTER_NUMBER}，,`)
const ANNOUNCEMENT = /(?:导入|录入|写入|保存)[^\n]*(?:集纲|大纲|分集|梗概|剧情)[^\n]*\n/

/** 【第9集】对质 and **第9集：对质**, as chats write headings, without their marks. */
const withoutMarks = (line: string) => line.replaceAll('**', '').replace(/^([-\s#*•.、\d０-９]*)【([^】]*)】/, '$1$2 ')

function compactOutlineTitleFromRawLine(rawLine: string): string {
  const line = collapseWhitespace(withoutMarks(rawLine))
  const [heading, chinese, english = '', rest = ''] = TITLE_PARTS.exec(line) ?? []
  if (!heading) return line || '第1集：剧情节点'
  const prefix = `第${parseUnitNumberToken(chinese ?? english) ?? chinese ?? 1}集`
  const firstSentence = rest.split(chinese ? /[。！？!?；;]/ : /[.?!;:]/)[0]?.trim() || rest
  const longest = isForeign(rest, 2) ? MAX_TITLE_IN_WORDS : MAX_TITLE_PART_LENGTH
  return rest ? `${prefix}：${cutText(firstSentence, longest, '…')}` : prefix
}

/** Below the last episode, the author may speak to the assistant again. Somebody of the plot asks for other things. */
const OUTLINE = '[^“”"「：:\\n]*(?:[大集细]纲|分集|梗概'
const CLOSING_WORDS = new RegExp(
  `(?<=\\n[^\\S\\n]*\\n)(?:以上(?:就?是|为)|请?[你您]?(?:帮我|帮忙|麻烦)${OUTLINE}|节奏|导[入进]|录[入进]|保存(?:一下)?(?:[，。！!\\s]|$))|请?[你您]?(?:把|将)${OUTLINE}).*[导录存]|[^“”"「：:\\n]*[导录][入进]到?[大集细]纲|谢谢[你您]?[。！!]*$).*\\s*$`,
)

/** A line such as 第12集结尾：… looks like a heading too, so the blocks of one episode are joined. */
export function parseRawEpisodeOutlineCreates(input: string): OutlineCreate[] {
  const text = input.replace(/\r\n?/g, '\n').replace(CLOSING_WORDS, '')
  const headings = ANNOUNCEMENT.test(text) ? ANNOUNCED_HEADINGS : HEADINGS
  const lead = headings.first.exec(text)
  if (!lead) return []
  const { 0: before, index } = headings.asked.exec(text.slice(0, lead.index)) ?? lead
  const start = index + before.length
  // With what stands above the first episode: the stages of a plan go on from there.
  const lines = [...text.slice(0, start).split('\n').slice(0, -1), ...text.slice(start).split('\n')]
  const found = lines.flatMap((line, at): [number, number][] =>
    headings.line.test(line) ? [[at, extractNumberedUnit(line, '集') ?? 0]] : [],
  )
  const blocks = [...tellEpisodes(lines, new Map(found))]
    .filter(([at]) => at >= 0)
    .map(([at, text]) => ({ title: compactOutlineTitleFromRawLine(lines[at] ?? ''), text }))
  const episodes = groupBy(blocks, ({ title }) => extractEpisodeKey(title))
  const hasEpisode = ([, first = '']: RegExpExecArray) => episodes.has(`episode:${parseUnitNumberToken(first)}`)
  // What stands for several episodes alone would be lost.
  if (![...text.matchAll(SEVERAL_EPISODES)].every(hasEpisode)) return []
  return [...episodes.values()].map((parts) => ({
    title: parts[0]?.title ?? '',
    wordTarget: '',
    conflict: '',
    summary: parts
      .map(({ text }) => text)
      .join('')
      .trim(),
  }))
}

function isEpisodeOutlineIngestPrompt(input: string, { projectKind, dramaMode }: Project): boolean {
  const namesEpisodes = new RegExp(`集纲|分集|${dramaMode === 'overseas' ? ENGLISH : CHINESE}`, 'i')
  return projectKind === 'short-drama' && /导入|录入|写入|保存|整理/.test(input) && namesEpisodes.test(input)
}

/** None for a question that merely begins with 第3集. Remarks on several episodes look the same, so the author is asked. */
export function pastedEpisodes(input: string, project: Project): OutlineCreate[] {
  const items = project.projectKind === 'short-drama' ? parseRawEpisodeOutlineCreates(input) : []
  return items.length >= 2 || isEpisodeOutlineIngestPrompt(input, project) ? items : []
}

export function buildRawEpisodeOutlineProposal(
  pasted: readonly OutlineCreate[],
  existing: readonly Titled[],
): GlobalAssistantProposal {
  const lists = createEmptySettingProposalDraft()
  const { outlineCreates, outlineUpdates, notes } = lists
  for (const raw of pasted) {
    // What was said of the old plot is not true of the new one. Its length is the author's.
    const item = { ...raw, conflict: extractOutlineConflict(raw.summary, 'short-drama') }
    const { title, conflict, summary } = item
    const matchTitle = findOutlineByTitle(existing, title)?.title
    const reason = '用户导入了完整分集集纲，替换旧梗概或旧集纲。'
    if (matchTitle) outlineUpdates.push({ matchTitle, reason, title, conflict, summary, isPasted: true })
    else outlineCreates.push({ ...item, isPasted: true })
  }
  notes.push('已使用本地解析完整保留用户粘贴的每集集纲原文；同集数已存在时会更新旧节点，不新增重复节点。')
  return withPastedSummary({ summary: '', ...lists })
}

const PASTED_SUMMARY = /^已按用户原文保留 \d+ 条分集集纲。/

/** Counts all pasted outlines that wait, also those of earlier messages. */
export function withPastedSummary(proposal: GlobalAssistantProposal): GlobalAssistantProposal {
  const [updates = 0, creates = 0] = [proposal.outlineUpdates, proposal.outlineCreates].map(
    (items) => items.filter(({ isPasted }) => isPasted).length,
  )
  const parts = [updates > 0 && `更新已有分集 ${updates} 条`, creates > 0 && `新增分集 ${creates} 条`]
  const counted = `已按用户原文保留 ${updates + creates} 条分集集纲。其中${parts.filter(Boolean).join('，')}。`
  const others = proposal.summary.split('\n').filter((line) => line && !PASTED_SUMMARY.test(line))
  return { ...proposal, summary: [...others, counted].join('\n') }
}

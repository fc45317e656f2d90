// An episode outline that the author pastes is kept word for word: no model gets to summarize it.
import { extractEpisodeKey } from '@shared/assistant/episode-key'
import { createEmptySettingProposalDraft } from '@shared/assistant/proposals'
import type { GlobalAssistantProposal, OutlineCreate } from '@shared/assistant/types'
import type { ProjectRecord } from '@shared/projects/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import {
  extractNumberedUnit,
  NO_OTHER_WORD,
  parseUnitNumberToken,
  UNIT_NUMBER_TOKEN_PATTERN,
} from '@shared/text/unit-numbers'
import { cutText, groupBy } from '@shared/values'

type Project = Pick<ProjectRecord, 'projectKind' | 'dramaMode'>
type Titled = { title: string }

const MAX_TITLE_PART_LENGTH = 28
const LIST_MARK = String.raw`(?:#{1,6}\s*)?(?:[-*•]\s*)?(?:[0-9０-９]+[.、]\s*)?(?:\*\*|【)?`
const CHINESE = String.raw`第\s*(${UNIT_NUMBER_TOKEN_PATTERN})\s*${NO_OTHER_WORD}集`
const ENGLISH = String.raw`Episode\s+(\d+)`
// 第3集写得太散 is a sentence about an episode, and no outline of it.
const HEADING_END = String.raw`(?=[\s：:、.．·|｜\-—–《「『【】（(*]|$)`
const HEADING = `${LIST_MARK}(?:${CHINESE}|${ENGLISH})${HEADING_END}`
const FIRST_HEADING = new RegExp(String.raw`(?:^[^\S\n]*|[：:]\s*)(?=${HEADING})`, 'm')
/** 导入 第1集：…, with the next episode on a line of its own. */
const ASKED_HEADING = new RegExp(String.raw`(?:导入|录入|写入|保存)[^\S\n]*(?=${HEADING})`)
const HEADING_LINE = new RegExp(String.raw`^\s*${HEADING}`)
const TITLE_PARTS = new RegExp(String.raw`^${HEADING}[：:、.\-\s]*(.*)`, 'i')

/** 【第9集】对质 and **第9集：对质**, as chats write headings, without their marks. */
const withoutMarks = (line: string) => line.replaceAll('**', '').replace(/^([-\s#*•.、\d０-９]*)【([^】]*)】/, '$1$2 ')

export function compactOutlineTitleFromRawLine(rawLine: string): string {
  const line = collapseWhitespace(withoutMarks(rawLine))
  const [heading, chinese, english = '', rest = ''] = TITLE_PARTS.exec(line) ?? []
  if (!heading) return line || '第1集：剧情节点'
  const prefix = `第${parseUnitNumberToken(chinese ?? english) ?? chinese ?? 1}集`
  const firstSentence = rest.split(chinese ? /[。！？!?；;]/ : /[.?!;:]/)[0]?.trim() || rest
  return rest ? `${prefix}：${cutText(firstSentence, MAX_TITLE_PART_LENGTH, '…')}` : prefix
}

/** A line such as 第12集结尾：… looks like a heading too, so the blocks of one episode are joined. */
export function parseRawEpisodeOutlineCreates(input: string): OutlineCreate[] {
  const text = input.replace(/\r\n?/g, '\n')
  const lead = FIRST_HEADING.exec(text)
  if (!lead) return []
  const { 0: before, index } = ASKED_HEADING.exec(text.slice(0, lead.index)) ?? lead
  const blocks: { title: string; lines: string[] }[] = []
  for (const line of text.slice(index + before.length).split('\n')) {
    if (HEADING_LINE.test(line)) blocks.push({ title: compactOutlineTitleFromRawLine(line), lines: [] })
    blocks.at(-1)?.lines.push(line)
  }
  return [...groupBy(blocks, ({ title }) => extractEpisodeKey(title)).values()].map((parts) => ({
    title: parts[0]?.title ?? '',
    wordTarget: '1000',
    conflict: '',
    summary: parts
      .flatMap(({ lines }) => lines)
      .join('\n')
      .trim(),
  }))
}

export function isEpisodeOutlineIngestPrompt(input: string, { projectKind, dramaMode }: Project): boolean {
  const namesEpisodes = new RegExp(`集纲|分集|${dramaMode === 'overseas' ? ENGLISH : CHINESE}`, 'i')
  return projectKind === 'short-drama' && /导入|录入|写入|保存|整理/.test(input) && namesEpisodes.test(input)
}

/** None for a question that merely begins with 第3集. */
export function pastedEpisodes(input: string, project: Project): OutlineCreate[] {
  const items = project.projectKind === 'short-drama' ? parseRawEpisodeOutlineCreates(input) : []
  return items.length >= 2 || isEpisodeOutlineIngestPrompt(input, project) ? items : []
}

const BARE_CHAPTER = new RegExp(`^第\\s*${UNIT_NUMBER_TOKEN_PATTERN}\\s*章$`)

/** The first item of that title, or of that episode. A chapter's number names it where no other has the same. */
export function findOutlineByTitle<Item extends Titled>(items: readonly Item[], title: string): Item | undefined {
  const key = extractEpisodeKey(title)
  const isEpisode = key.startsWith('episode:')
  const titled = items.find((item) =>
    isEpisode ? extractEpisodeKey(item.title) === key : item.title.trim() === title.trim(),
  )
  if (titled || !BARE_CHAPTER.test(title.trim())) return titled
  const [only, ...others] = items.filter(
    (item) => extractNumberedUnit(item.title, '章') === extractNumberedUnit(title, '章'),
  )
  return others.length === 0 ? only : undefined
}

export function buildRawEpisodeOutlineProposal(
  pasted: OutlineCreate[],
  existing: readonly Titled[],
): GlobalAssistantProposal {
  const lists = createEmptySettingProposalDraft()
  const { outlineCreates, outlineUpdates, notes } = lists
  for (const item of pasted) {
    const { title, wordTarget, summary } = item
    const matchTitle = findOutlineByTitle(existing, title)?.title
    const reason = '用户导入了完整分集集纲，替换旧梗概或旧集纲。'
    if (matchTitle) outlineUpdates.push({ matchTitle, reason, title, wordTarget, summary })
    else outlineCreates.push(item)
  }
  notes.push('已使用本地解析完整保留用户粘贴的每集集纲原文；同集数已存在时会更新旧节点，不新增重复节点。')
  const parts = [
    outlineUpdates.length > 0 && `更新已有分集 ${outlineUpdates.length} 条`,
    outlineCreates.length > 0 && `新增分集 ${outlineCreates.length} 条`,
  ]
  return {
    summary: `已按用户原文保留 ${pasted.length} 条分集集纲。其中${parts.filter(Boolean).join('，')}。`,
    ...lists,
  }
}

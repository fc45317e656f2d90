// The quote lines that mark a split document as unfinished. Writing, finding and removing them all go by one
// table: a notice that it lacked would let a fragment pass for a finished document.
import { withoutChangeNotes } from '@shared/ai/sayings'
import { trimmedList } from '@shared/values'
import type { StagedSplitKind } from './split-profiles'

type SplitNoticeKind = StagedSplitKind | 'recovery'

const NOTICE_LEADS: Record<SplitNoticeKind, string> = {
  recovery: '拆分未完成：已收到的模型正文已保留',
  focused: '拆分生成中：自动分镜聚焦分段',
  dual: '拆分生成中：所选 Skill 的第一段已完成',
  tarvik: '拆分生成中：青崖阶段A已完成',
  fenwei: '氛围分镜生成中：',
  fine: '精细分镜生成中：',
  shotlist: '工业镜头表生成中：',
}

const WARNING_SIGN = '\u26a0\ufe0f'

/** The parts that hold anything, with an empty line between them. */
export const joinSections = (...parts: string[]): string => trimmedList(parts).join('\n\n')

export function collapseEmptyLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n').trim()
}

export function splitNotice(kind: SplitNoticeKind, rest: string): string {
  return `> ${WARNING_SIGN} ${NOTICE_LEADS[kind]}${rest}`
}

export const isRecoveryCopy = (content: string) => content.includes(NOTICE_LEADS.recovery)

export const hasSplitNotice = (text: string) => Object.values(NOTICE_LEADS).some((lead) => text.includes(lead))

/** Without `kinds`, all of them. */
export function stripSplitNotices(text: string, ...kinds: SplitNoticeKind[]): string {
  const leads = (kinds.length > 0 ? kinds.map((kind) => NOTICE_LEADS[kind]) : Object.values(NOTICE_LEADS)).join('|')
  const notices = new RegExp(String.raw`(?<!\s)(?:\s*>\s*${WARNING_SIGN}\s*(?:${leads}).*)+\s*`, 'g')
  return collapseEmptyLines(text.replace(notices, '\n'))
}

// A resumed document may have been a recovery copy.
export const stripFineStoryboardCheckpointNotice = (text: string) => stripSplitNotices(text, 'fine', 'recovery')
export const stripShotlistCheckpointNotice = (text: string) => stripSplitNotices(text, 'shotlist', 'recovery')

export function buildRecoveryCopy(received: string): string {
  return `${splitNotice('recovery', '，尚未通过完整拆解验收。改好后删去这一行，就能照常使用。')}\n\n${received}`
}

const UNFINISHED = ' · 未完成'

export const unfinishedTitle = (title: string) => `${title}${UNFINISHED}`

/** A copy of received text is a document like others once its author has taken the notice away. */
export const splitTitle = (title: string, content: string) =>
  title.endsWith(UNFINISHED) && !isRecoveryCopy(content) ? title.slice(0, -UNFINISHED.length) : title

export function buildStagedSkillCheckpoint(output: string): string {
  return joinSections(output, splitNotice('dual', '，正在继续生成剩余交付。'))
}

export function buildTarvikStageBCheckpoint(output: string): string {
  return joinSections(output, splitNotice('tarvik', '，正在继续生成阶段B。'))
}

export function buildFenweiBatchCheckpoint(output: string, batchNumber: number): string {
  return joinSections(output, splitNotice('fenwei', `已完成第 ${batchNumber} 批，正在自动续批。`))
}

/** `lastUnitId` is the last one delivered, such as B04. */
export function buildFineStoryboardCheckpoint(output: string, lastUnitId: string): string {
  return joinSections(output, splitNotice('fine', `已完成 B01-${lastUnitId}，正在自动续批。`))
}

export function buildShotlistCheckpoint(output: string, lastUnitId: string): string {
  return joinSections(output, splitNotice('shotlist', `已完成 SL01-${lastUnitId}，正在自动续批。`))
}

/** What a run adds below a delivery that it has found whole. */
export const closingLine = (words: string) => `> ✅ ${words}`

/** … and what it could not find out. */
export const doubtLine = (words: string) => `> ❔ ${words}`

const CLOSING_LINE = /^> (?:✅|❔) .*$/gm

export const isClosingLine = (line: string) => line.search(CLOSING_LINE) === 0

/** Such a line belongs to none of the units above it, and to no prompt. Neither does what a model notes of its changes. */
export const stripClosingLines = (text: string) => withoutChangeNotes(text.replace(CLOSING_LINE, ''))

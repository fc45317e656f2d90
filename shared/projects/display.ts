import { localDay, trimmedText } from '@shared/values'
import type { ProjectRecord } from './types'

// What older records hold in place of a time. It was true once, on an unknown day.
const RELATIVE_PLACEHOLDER_VALUES = new Set([
  '',
  '刚刚',
  '刚刚更新',
  '刚刚创建',
  '刚刚导入',
  '刚刚编辑',
  '今天',
  '昨天',
])

/** Without `toLocaleString`: every start needs this, and would wait for the engine to load its languages. */
export function formatProjectWordCount(characters: number): string {
  return `${String(characters).replace(/\B(?=(\d{3})+$)/g, ',')} 字`
}

/** 2025-03-07 09:05 in local time. */
export function formatProjectEditedAt(lastEdited: unknown): string {
  const text = trimmedText(lastEdited)
  if (RELATIVE_PLACEHOLDER_VALUES.has(text)) return '未记录'
  const date = new Date(text)
  // The date parser reads a month out of nearly any text with a number in it.
  if (!/\d{4}/.test(text) || Number.isNaN(date.getTime())) return text
  const two = (part: number) => String(part).padStart(2, '0')
  return `${localDay(date)} ${two(date.getHours())}:${two(date.getMinutes())}`
}

/** What tells works of one name apart; empty for a work whose name is its own. */
export function noteOfNamesake({ title, lastEdited, wordCount }: ProjectRecord, projects: { title: string }[]): string {
  const isAlone = projects.filter((project) => project.title === title).length < 2
  return isAlone ? '' : `最近编辑：${formatProjectEditedAt(lastEdited)}，${wordCount}`
}

/** The works as the choices of a field show them. */
export const projectChoices = (projects: ProjectRecord[]) =>
  projects.map((project) => {
    const note = noteOfNamesake(project, projects)
    return { value: project.id, label: note ? `${project.title}（${note}）` : project.title }
  })

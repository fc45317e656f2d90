import { grouped } from '@shared/ip-monitor/numbers'
import type { IpReportRow, IpRun } from '@shared/ip-monitor/report'
import { MARKET_ORIGINS, MARKET_SITES } from '@shared/market/sites'
import { formatProjectEditedAt } from '@shared/projects/display'

export function tierText({ tier }: Pick<IpReportRow, 'tier'>): string {
  if (!tier) return '未达标'
  return tier === 'S' ? '短故事' : `${tier} 档`
}

export const amountText = (value: number | null | undefined): string =>
  value === null || value === undefined ? '—' : grouped(value)

export function wordsText(words: number | null): string {
  return words !== null && words >= 10_000 ? `${(words / 10_000).toFixed(1)} 万` : amountText(words)
}

/** The page of a work on the novel site; nothing for the ids of other sites. */
export function bookAddress({ bookId }: Pick<IpReportRow, 'bookId'>): string {
  return /^\d+$/.test(bookId) ? MARKET_SITES.fanqie.bookUrl(bookId, MARKET_ORIGINS) : ''
}

const STATUS_LABELS: Record<IpRun['status'], string> = { running: '进行中', success: '完成', error: '失败' }
const TRIGGER_LABELS: Record<string, string> = { auto: '自动', manual: '手动', 'shared-baseline': '共享基线' }

export const runStatusText = ({ status }: IpRun): string => STATUS_LABELS[status]

export const runTriggerText = ({ trigger }: IpRun): string => TRIGGER_LABELS[trigger.replace(/^cloud-/, '')] ?? trigger

/** 12-26 08:00 in local time; nothing when it is not known. */
export const timeText = (time: string): string => (time ? formatProjectEditedAt(time).slice('2026-'.length) : '')

/** The genres of a text, however they are parted. Two that were taken for one would exclude nothing. */
export const genresOf = (text: string): string[] => text.split(/[,，、;；\s]+/).filter(Boolean)

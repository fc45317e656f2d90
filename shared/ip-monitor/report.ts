import type { IpClassification } from './classify'
import type { IpKind, IpPremium, IpRecord } from './record'
import type { IpMonitorSettings } from './settings'

/**
 * - baseline: part of the stock of a range that was filled for the first time or widened; never counted as new
 * - new: first stored on this day
 * - changed: stored before, and changed on this day
 * - existing: stored before and unchanged
 */
export const IP_EVENTS = ['new', 'changed', 'baseline', 'existing'] as const
export type IpEvent = (typeof IP_EVENTS)[number]

export const IP_EVENT_LABELS: Record<IpEvent, string> = {
  new: '新增',
  changed: '变化',
  baseline: '基线',
  existing: '已有',
}

export const IP_REPORT_PAGE_ROWS = 50

/** What a page of a report shows. Whatever is missing or not valid has its default. */
export interface IpReportQuery {
  month?: string
  fromMonth?: string
  day?: string
  event?: IpEvent
  kind?: IpKind
  /** Only works with a tier. */
  qualified?: boolean
  search?: string
  premium?: IpPremium
  /** Without it: tier, category, readers, score. */
  sort?: 'rating'
  page?: number
}

export type IpReportRow = IpRecord & { event: IpEvent } & IpClassification

export interface IpReportStats {
  total: number
  novelsTotal: number
  storiesTotal: number
  added: number
  changed: number
  /** New novels with a tier. */
  novel: number
  /** New short stories with a tier. */
  story: number
}

/** The snapshot of one day and range, filtered. Without one the day is empty. */
export interface IpReport {
  day: string
  month: string
  fromMonth: string
  /** The start months that have reports for the month. */
  ranges: string[]
  /** The newest first. */
  days: string[]
  /** The day holds works that are part of a baseline. */
  baseline: boolean
  premium: IpPremium
  /** Works of the whole report whose level on the site is not known yet. */
  tierUnknown: number
  /** Of the report with the premium filter, but no other. */
  stats: IpReportStats
  rows: IpReportRow[]
  count: number
  page: number
}

export const IP_EXPORT_FORMATS = ['html', 'csv', 'md'] as const
export type IpExportFormat = (typeof IP_EXPORT_FORMATS)[number]

export interface IpExportRequest {
  query: IpReportQuery
  format: IpExportFormat
}

export interface IpRun {
  id: number
  day: string
  month: string
  fromMonth: string
  status: 'running' | 'success' | 'error'
  started: string
  finished: string
  error: string
  total: number
  baseline: boolean
  trigger: string
}

export interface IpMonitorProgress {
  running: boolean
  message: string
  fetched: number
  total: number
}

export interface IpMonitorState {
  settings: IpMonitorSettings
  /** The newest twelve. */
  runs: IpRun[]
  progress: IpMonitorProgress
  baseline: { ready: boolean; day: string; total: number; error: string }
  /** Empty texts until the range was synchronized. */
  cloud: { version: string; completed: string; checked: string }
}

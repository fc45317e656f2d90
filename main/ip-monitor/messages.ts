// What the monitor's worker and its parent say to each other.
import type { IpSeedFile } from '@shared/ip-monitor/feed'
import type {
  IpExportFormat,
  IpMonitorProgress,
  IpMonitorState,
  IpReport,
  IpReportQuery,
} from '@shared/ip-monitor/report'
import type { IpMonitorSettings, IpScanMode } from '@shared/ip-monitor/settings'

/** Where the monitor reads. Whatever is missing is not available on this machine. */
export interface IpMonitorSources {
  /** The origin of the published feed. */
  feedOrigin?: string
  seed?: IpSeedFile
  /** The origin of the listing site, without a slash at its end. */
  siteOrigin?: string
}

export interface IpWorkerData {
  /** The folder that holds `data/` with the monitor's database, and its cache. */
  root: string
  sources: IpMonitorSources
  /** Only a collector may scan the listing site. */
  collector?: boolean
}

export interface IpCollectResult {
  mode: IpScanMode
  scanned: number
  total: number
}

/** The payload and the result of every command. */
export interface IpWorkerCommands {
  state: [payload: undefined, result: IpMonitorState]
  query: [payload: IpReportQuery, result: IpReport]
  settings: [payload: IpMonitorSettings, result: IpMonitorSettings]
  /** The result says whether a newer release was applied. */
  run: [payload: undefined, result: boolean]
  /** The same, when the daily sync is due; else false. */
  tick: [payload: undefined, result: boolean]
  collect: [payload: { mode?: string }, result: IpCollectResult]
  cancel: [payload: undefined, result: true]
  /** The result is the number of rows written. */
  export: [payload: { query: IpReportQuery; format: IpExportFormat; path: string }, result: number]
}

export type IpWorkerCommand = keyof IpWorkerCommands

export interface IpCommandMessage {
  id: number
  command: string
  payload?: unknown
}

/** The page that a `fetch` asked for, or why there is none. */
export type IpFetchResult = { type: 'fetch-result'; id: number } & (
  | { text: string; error?: undefined }
  | { text?: undefined; error: string }
)

export type IpParentMessage = IpCommandMessage | IpFetchResult

export type IpWorkerMessage =
  | { type: 'ready' }
  | { type: 'progress'; progress: IpMonitorProgress }
  /** Asks the parent for a page of the site's list, which needs the login that the parent holds. */
  | { type: 'fetch'; id: number; url: string }
  | { type?: undefined; id: number; success: true; result: unknown }
  | { type?: undefined; id: number; success: false; error: string }

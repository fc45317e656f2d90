/*
 * Declares the requests and the progress event of the IP monitor, along with the short names that
 * pages use for the requests. `ipMonitorMembers` points each short name at a key of
 * `ipMonitorRequests`, and `index.ts` derives the grouped type from it. The literal types kept by
 * `as const` are what makes that lookup possible.
 */
import type { IpExportRequest, IpMonitorProgress, IpMonitorState, IpReport, IpReportQuery } from '../ip-monitor/report'
import type { IpMonitorSettings } from '../ip-monitor/settings'
import { hostEvent, request } from './define'

/**
 * Shared by all requests here, so a failure without a message of its own reads the same whichever
 * action failed.
 */
const FALLBACK = '监控操作失败'

export const ipMonitorRequests = {
  getIpMonitorState: request<void, { result: IpMonitorState }>('plotvane:ip-monitor-state', FALLBACK),
  queryIpReport: request<IpReportQuery, { result: IpReport }>('plotvane:ip-monitor-query', FALLBACK),
  saveIpMonitorSettings: request<IpMonitorSettings, { result: IpMonitorSettings }>(
    'plotvane:ip-monitor-settings',
    FALLBACK,
  ),
  /** Answers whether a newer report was applied. */
  runIpMonitor: request<void, { result: boolean }>('plotvane:ip-monitor-run', FALLBACK),
  cancelIpMonitor: request<void, { result: boolean }>('plotvane:ip-monitor-cancel', FALLBACK),
  /** Answers whether the login was verified before its window closed. */
  loginIpMonitor: request<void, { result: boolean }>('plotvane:ip-monitor-login', FALLBACK),
  exportIpReport: request<IpExportRequest, { result: { canceled: boolean; count: number } }>(
    'plotvane:ip-monitor-export',
    FALLBACK,
  ),
}

/** `platformApi.ipMonitor.run()` and its like. */
export const ipMonitorMembers = {
  state: 'getIpMonitorState',
  query: 'queryIpReport',
  settings: 'saveIpMonitorSettings',
  run: 'runIpMonitor',
  cancel: 'cancelIpMonitor',
  login: 'loginIpMonitor',
  export: 'exportIpReport',
} as const satisfies Record<string, keyof typeof ipMonitorRequests>

export const ipMonitorEvents = {
  onIpMonitorProgress: hostEvent<IpMonitorProgress>('plotvane:ip-monitor-progress'),
}

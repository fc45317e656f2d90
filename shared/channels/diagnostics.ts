import { request } from './define'

export const diagnosticsRequests = {
  /** Asks for a file and writes the runs of all projects. A closed dialog is a success without `count`. */
  exportAiRunLogs: request<void, { count?: number }>('plotvane:ai-run-logs-export', 'AI 调用记录导出失败'),
}

export const diagnosticsEvents = {}

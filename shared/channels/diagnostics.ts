import type { PerformanceTiming } from '@shared/diagnostics/performance'
import { request } from './define'

export const diagnosticsRequests = {
  recordPerformanceEvents: request<PerformanceTiming[], { count: number }>(
    'plotvane:performance-events-record',
    '性能指标记录失败',
    'own-page-or-canvas',
  ),
  /** Asks for a file and writes the stored timings. A closed dialog is a success without `count`. */
  exportPerformanceDiagnostics: request<void, { count?: number }>(
    'plotvane:performance-diagnostics-export',
    '性能诊断导出失败',
  ),
  /** Asks for a file and writes the runs of all projects. A closed dialog is a success without `count`. */
  exportAiRunLogs: request<void, { count?: number }>('plotvane:ai-run-logs-export', 'AI 调用记录导出失败'),
}

export const diagnosticsEvents = {}

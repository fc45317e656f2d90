import type { Dialogs } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import type { WorkspaceStore } from '@main/workspace/store'
import { summarizePerformanceEvents } from '@shared/diagnostics/performance'
import { collectAiRuns } from '@shared/knowledge/ai-run-log'
import { exportReport } from './export-report'
import { createPerformanceRecorder, readPerformanceEvents } from './performance-events'

export function registerDiagnosticsChannels(
  channels: HostChannels,
  dialogs: Pick<Dialogs, 'saveFile'>,
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'getWorkspaceDbIfInitialized' | 'getLatestWorkspaceSnapshot'>,
): void {
  const recordPerformanceEvents = createPerformanceRecorder()

  channels.handle('recordPerformanceEvents', (events) => {
    // Timings are no reason to open a database that was let go, be it for damage or for the quit.
    const db = workspace.getWorkspaceDbIfInitialized()
    return { success: true, count: db ? recordPerformanceEvents(db, events) : 0 }
  })

  channels.handle('exportPerformanceDiagnostics', async () => {
    const events = readPerformanceEvents(await workspace.ensureWorkspaceDb())
    return exportReport(dialogs, {
      dialogTitle: '导出本机性能诊断',
      subject: '性能诊断',
      privacy: '不包含正文、提示词、文件路径、资源 URL、账号或团队标识',
      count: events.length,
      content: { summary: summarizePerformanceEvents(events), events },
    })
  })

  channels.handle('exportAiRunLogs', () => {
    const runs = collectAiRuns(workspace.getLatestWorkspaceSnapshot()?.workspaces ?? {})
    return exportReport(dialogs, {
      dialogTitle: '导出 AI 调用记录',
      subject: 'AI调用记录',
      privacy: '不包含提示词、API 密钥或原始请求 payload；保留完整响应、工具轨迹、错误摘要和本地失败诊断',
      count: runs.length,
      content: { count: runs.length, runs },
    })
  })
}

import type { Dialogs } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { writeFileAtomic } from '@main/support/atomic-file'
import { APP_VERSION } from '@main/support/installation'
import type { WorkspaceStore } from '@main/workspace/store'
import { summarizePerformanceEvents } from '@shared/diagnostics/performance'
import { collectAiRuns } from '@shared/knowledge/ai-run-log'
import { localDay, nowIso } from '@shared/values'
import { createPerformanceRecorder, readPerformanceEvents } from './performance-events'

interface Report {
  dialogTitle: string
  /** Stands in the suggested file name. */
  subject: string
  /** Tells whoever receives the file what it does not hold. */
  privacy: string
  count: number
  content: object
}

/** Asks for a file and writes the report. A closed dialog is a success without `count`. */
async function exportReport(dialogs: Pick<Dialogs, 'saveFile'>, report: Report) {
  const { dialogTitle, subject, privacy, count, content } = report
  const path = await dialogs.saveFile({
    title: dialogTitle,
    defaultPath: `砚舟写作-${subject}-${localDay()}.json`,
    filters: [{ name: 'JSON', extensions: ['json'] }],
  })
  if (!path) return { success: true as const, canceled: true }

  const { platform, arch } = process
  const head = { schemaVersion: 1, generatedAt: nowIso(), appVersion: APP_VERSION, platform, arch, privacy }
  await writeFileAtomic(path, JSON.stringify({ ...head, ...content }, null, 2))
  return { success: true as const, canceled: false, count }
}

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

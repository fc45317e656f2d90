import type { Dialogs } from '@desktop/types'
import { APP_VERSION } from '@main/app/installation'
import type { HostChannels } from '@main/channels/types'
import { writeFileAtomic } from '@main/support/atomic-file'
import type { WorkspaceStore } from '@main/workspace/store'
import { collectAiRuns } from '@shared/knowledge/ai-run-log'
import { nowIso } from '@shared/values'

const PRIVACY_NOTE = '不包含提示词、API 密钥或原始请求 payload；保留完整响应、工具轨迹、错误摘要和本地失败诊断'

export function registerAiRunExport(
  channels: HostChannels,
  dialogs: Pick<Dialogs, 'saveFile'>,
  workspace: Pick<WorkspaceStore, 'getLatestWorkspaceSnapshot'>,
): void {
  channels.handle('exportAiRunLogs', async () => {
    const runs = collectAiRuns(workspace.getLatestWorkspaceSnapshot()?.workspaces ?? {})
    const path = await dialogs.saveFile({
      title: '导出 AI 调用记录',
      defaultPath: `砚舟写作-AI调用记录-${nowIso().slice(0, 10)}.json`,
      filters: [{ name: 'JSON', extensions: ['json'] }],
    })
    if (!path) return { success: true, canceled: true }

    const report = {
      schemaVersion: 1,
      generatedAt: nowIso(),
      appVersion: APP_VERSION,
      platform: process.platform,
      arch: process.arch,
      privacy: PRIVACY_NOTE,
      count: runs.length,
      runs,
    }
    await writeFileAtomic(path, JSON.stringify(report, null, 2))
    return { success: true, canceled: false, count: runs.length }
  })
}

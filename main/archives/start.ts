import { existsSync } from 'node:fs'
import { extname, join } from 'node:path'
import type { Dialogs } from '@desktop/types'
import type { LifecycleSteps } from '@main/app/lifecycle'
import type { BackupReason } from '@main/backups/layout'
import { ARCHIVE_STAGING_FOLDER } from '@main/backups/regenerable'
import type { Backups } from '@main/backups/service'
import type { HostChannels } from '@main/channels/types'
import { writeFileAtomic } from '@main/support/atomic-file'
import { CANCELED, cannotWrite, failureOf } from '@main/transfer/file-answers'
import { TEXT_FILE_TYPES } from '@main/transfer/reading/file-types'
import type { WorkspaceStore } from '@main/workspace/store'
import { createGate } from '@shared/async/gate'
import { isProjectId } from '@shared/projects/id'
import { toFileStem } from '@shared/transfer/file-names'
import {
  asRecord,
  asText,
  choice,
  errorMessage,
  isOneOf,
  isRecord,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'

interface ArchivesDeps {
  channels: HostChannels
  dialogs: Pick<Dialogs, 'openFiles' | 'saveFile' | 'message'>
  workspace: WorkspaceStore
  backups: Pick<Backups, 'createWorkspaceDatabaseSafetyBackup'>
}

const ARCHIVE_FILTERS = [{ name: '砚舟写作项目归档', extensions: ['pvan'] }]
const JSON_FILTERS = [{ name: 'JSON 文件', extensions: ['json'] }]
const MANUSCRIPT_HINT =
  '这是文稿。新建作品后，在正文的章节列表上方点“导入正文”；大纲在大纲或集纲页导入，改编去拆书知识库。'
const SHOWN_NAMES = 8
const GO_ON = 1
const DONE = { success: true, canceled: false } as const

const listOrAll = (modules: unknown): readonly unknown[] | undefined => (Array.isArray(modules) ? modules : undefined)

const isManuscript = (path: string) => isOneOf(extname(path).slice(1).toLowerCase(), TEXT_FILE_TYPES)

/** With the day, so that a new archive is not offered the name of the last one. */
function getProjectArchiveDefaultName(title: unknown): string {
  return `${toFileStem(asText(title), '砚舟写作项目')}-${new Date().toLocaleDateString('sv')}.pvan`
}

function registerJsonChannels({ channels, dialogs }: ArchivesDeps): void {
  async function exportJson(value: unknown) {
    const request: UnknownRecord = isRecord(value) && 'data' in value ? value : { data: value }
    const filePath = await dialogs.saveFile({
      title: trimmedText(request.title) || '导出项目数据',
      defaultPath: trimmedText(request.defaultPath) || 'vessa-writing-export.json',
      filters: JSON_FILTERS,
    })
    if (!filePath) return CANCELED
    await writeFileAtomic(filePath, JSON.stringify(request.data ?? null, null, 2)).catch(cannotWrite)
    return { ...DONE, filePath }
  }

  async function importJson() {
    const [filePath] = await dialogs.openFiles({ title: '导入项目 JSON', filters: JSON_FILTERS })
    if (!filePath) return CANCELED
    const { readJsonExport } = await import('./json-file')
    return { ...DONE, ...(await readJsonExport(filePath)) }
  }

  channels.handle('exportJson', (value) => exportJson(value).catch(failureOf('exportJson')))
  channels.handle('importJson', () => importJson().catch(failureOf('importJson')))
}

/** A whole project out and in, as an archive or as JSON. The work itself loads at its first use. */
export function startArchives(deps: ArchivesDeps): Required<Pick<LifecycleSteps, 'start' | 'finish'>> {
  const { channels, dialogs, workspace, backups } = deps
  // One at a time: an export must not read the files that an import is replacing.
  const turns = createGate(1)
  let quit = new AbortController()

  function inTurn<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const { signal } = quit
    return turns.run(() => work(signal))
  }

  async function acceptMissing(names: readonly string[]): Promise<void> {
    const rest = names.length > SHOWN_NAMES ? `\n…等 ${names.length} 个文件` : ''
    const detail = names.slice(0, SHOWN_NAMES).join('\n') + rest
    const button = await dialogs.message({
      type: 'warning',
      title: '归档不完整',
      message: `有 ${names.length} 个文件不在本机，也没能从云端取得。仍然导出的话，归档里会缺少它们。`,
      detail,
      buttons: ['取消', '仍然导出'],
      defaultId: 0,
      cancelId: 0,
    })
    if (button !== GO_ON) throw new Error(`没有导出归档：有 ${names.length} 个文件没能从云端取得，请联网后重试`)
  }

  async function exportArchive(value: unknown) {
    const request = asRecord(value)
    const projectId = trimmedText(request.projectId)
    if (!projectId) throw new Error('缺少要导出的项目 ID。')
    const defaultPath = getProjectArchiveDefaultName(request.projectTitle)
    const filePath = await dialogs.saveFile({ title: '导出项目归档包', defaultPath, filters: ARCHIVE_FILTERS })
    if (!filePath) return CANCELED
    await inTurn(async (signal) =>
      (await import('./export')).exportProjectArchive({ workspace, acceptMissing }, { projectId, filePath }, signal),
    )
    return { ...DONE, filePath }
  }

  async function inspectArchive(request: unknown) {
    const { modules } = asRecord(request)
    const [filePath] = await dialogs.openFiles({ title: '选择项目归档包', filters: ARCHIVE_FILTERS })
    if (!filePath) return CANCELED
    if (isManuscript(filePath)) throw new Error(MANUSCRIPT_HINT)
    const { inspectProjectArchive } = await import('./inspect')
    return { ...DONE, filePath, preview: await inspectProjectArchive(filePath, listOrAll(modules)) }
  }

  /** An overwrite removes whatever was written after the export. */
  async function backUp(reason: BackupReason): Promise<void> {
    try {
      await workspace.flushWorkspace()
      await backups.createWorkspaceDatabaseSafetyBackup(reason)
    } catch (error) {
      throw new Error(`覆盖前备份数据库失败，项目没有改动：${errorMessage(error)}`)
    }
  }

  async function acceptRemovals(projectTitle: string, removed: readonly string[]): Promise<boolean> {
    const button = await dialogs.message({
      type: 'warning',
      title: '覆盖会移除内容',
      message: `《${projectTitle}》里的这些内容不在归档中，覆盖后就没有了：`,
      detail: removed.join('\n'),
      buttons: ['取消', '仍然覆盖'],
      defaultId: 0,
      cancelId: 0,
    })
    return button === GO_ON
  }

  async function importArchive(value: unknown) {
    const fields = asRecord(value)
    const request = {
      filePath: trimmedText(fields.filePath),
      mode: choice(fields.mode, ['overwrite-project'], 'new-project'),
      targetProjectId: trimmedText(fields.targetProjectId),
      modules: listOrAll(fields.modules),
      newProjectId: isProjectId(fields.newProjectId) ? fields.newProjectId : undefined,
    }
    if (!request.filePath) throw new Error('缺少要导入的项目归档文件。')
    const selectedProjectId = await inTurn(async (signal) =>
      (await import('./import')).importProjectArchive(
        { workspace, backUp: () => backUp('before-archive-import'), acceptRemovals },
        request,
        signal,
      ),
    )
    return selectedProjectId ? { ...DONE, selectedProjectId } : CANCELED
  }

  channels.handle('exportProjectArchive', (value) => exportArchive(value).catch(failureOf('exportProjectArchive')))
  channels.handle('inspectProjectArchive', (value) => inspectArchive(value).catch(failureOf('inspectProjectArchive')))
  channels.handle('importProjectArchive', (value) => importArchive(value).catch(failureOf('importProjectArchive')))
  channels.handle('backUpBeforeImport', async () => {
    await backUp('before-import')
    return DONE
  })
  registerJsonChannels(deps)

  return {
    start: () =>
      existsSync(join(workspace.dataDirectory, ARCHIVE_STAGING_FOLDER)) &&
      inTurn(async () => (await import('./staging')).removeImportLeftovers(workspace)),
    finish() {
      quit.abort(new Error('应用正在退出，操作已中止'))
      quit = new AbortController()
      return inTurn(async () => {})
    },
  }
}

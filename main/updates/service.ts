import type { Desktop, MessageOptions, UpdateInfo, Updater } from '@desktop/types'
import type { Backups } from '@main/backups/service'
import type { HostChannels } from '@main/channels/types'
import { logError } from '@main/support/log-error'
import { getErrorMessage } from '@shared/logging/error-message'
import { resultFromEvent } from '@shared/updates/check-result'
import type { ReleaseEvent, UpdateCheckResult, UpdateEventPayload } from '@shared/updates/types'

function parseVersion(version: string) {
  const [, release = '', preview = ''] = /^v?([^-+]*)(?:-([^+]*))?/.exec(version.trim()) ?? []
  return { release, preview }
}

const byNumbers = new Intl.Collator('en', { numeric: true }).compare

/** 1.10.0 is newer than 1.9.0, and a release newer than its previews. */
function isNewerVersion(offered: string, running: string): boolean {
  const [a, b] = [parseVersion(offered), parseVersion(running)]
  const releaseOrder = byNumbers(a.release, b.release)
  if (releaseOrder) return releaseOrder > 0
  return a.preview && b.preview ? byNumbers(a.preview, b.preview) > 0 : Boolean(b.preview)
}

function normalizeReleaseNotes(notes: UpdateInfo['releaseNotes']): string {
  if (!Array.isArray(notes)) return typeof notes === 'string' ? notes : ''
  const joined = (parts: unknown[], separator: string) => parts.filter(Boolean).join(separator)
  const sections = notes.map((entry) =>
    typeof entry === 'string' ? entry : joined([entry.version && `### ${entry.version}`, entry.note], '\n'),
  )
  return joined(sections, '\n\n')
}

function updateInfoPayload(status: ReleaseEvent['status'], info: UpdateInfo, currentVersion: string): ReleaseEvent {
  return {
    status,
    currentVersion,
    latestVersion: info.version,
    releaseName: info.releaseName ?? '',
    releaseNotes: normalizeReleaseNotes(info.releaseNotes),
    releaseDate: info.releaseDate ?? '',
  }
}

const DOWNLOADED_BOX: MessageOptions = {
  type: 'info',
  title: '检查更新',
  message: '新版本已下载完成',
  detail: '请在检查更新窗口点击“立即重启安装”。安装前会自动保存当前工作区并备份用户数据。',
  buttons: ['知道了'],
}

export interface UpdateOptions {
  desktop: Pick<Desktop, 'updater' | 'dialogs' | 'activeWindow'>
  channels: HostChannels
  currentVersion: string
  resolveFeedUrl(): string | undefined
  saveWorkspace(): Promise<void>
  backups: Pick<Backups, 'createUserDataBackup' | 'createWorkspaceDatabaseSafetyBackup'>
}

function relayEvents(updater: Updater, options: UpdateOptions, publish: (event: UpdateEventPayload) => void): void {
  const { desktop, currentVersion } = options
  updater.on('checking-for-update', () => publish({ status: 'checking', currentVersion }))
  updater.on('update-available', (info) => publish(updateInfoPayload('available', info, currentVersion)))
  updater.on('update-not-available', (info) => publish(updateInfoPayload('not-available', info, currentVersion)))
  updater.on('download-progress', ({ percent, transferred, total, bytesPerSecond }) =>
    publish({ status: 'downloading', currentVersion, percent, transferred, total, bytesPerSecond }),
  )
  updater.on('error', (error) => publish({ status: 'error', currentVersion, error: getErrorMessage(error) }))
  updater.on('update-downloaded', (info) => {
    publish(updateInfoPayload('downloaded', info, currentVersion))
    if (!desktop.activeWindow()) return
    desktop.dialogs.message(DOWNLOADED_BOX).catch((error) => logError('[update] notice not shown:', error))
  })
}

/** Callers who come while the work runs get its outcome. */
function joinable<T>(work: () => Promise<T>): () => Promise<T> {
  let pending: Promise<T> | undefined
  return () => (pending ??= work().finally(() => (pending = undefined)))
}

/** Sets the updater up and answers the update channels. Nothing is checked or installed unless a page asks. */
export function configureAutoUpdates(options: UpdateOptions): void {
  const { channels, currentVersion, backups } = options
  const { updater } = options.desktop
  const feedUrl = updater && options.resolveFeedUrl()
  let lastEvent: UpdateEventPayload = { status: 'idle', currentVersion }

  function publish(event: UpdateEventPayload): void {
    lastEvent = event
    channels.broadcast('onUpdateEvent', event)
  }

  const checkForAppUpdates = joinable(async (): Promise<UpdateCheckResult> => {
    if (!updater || !feedUrl) {
      publish(updateInfoPayload('not-available', { version: currentVersion }, currentVersion))
      return resultFromEvent(lastEvent)
    }
    const info = await updater.checkForUpdates()
    if (!info) return resultFromEvent(lastEvent)
    const status = isNewerVersion(info.version, currentVersion) ? 'available' : 'not-available'
    return resultFromEvent(updateInfoPayload(status, info, currentVersion))
  })

  const installDownloadedUpdate = joinable(async () => {
    if (!updater || lastEvent.status !== 'downloaded') throw new Error('更新安装包尚未下载完成，请先检查并下载更新。')
    await options.saveWorkspace()
    const { skipped } = await backups.createUserDataBackup('before-update-install')
    // The files are too large for a whole backup; the manuscripts at least are never left without one.
    if (skipped) await backups.createWorkspaceDatabaseSafetyBackup('before-update-install')
    updater.quitAndInstall({ silent: false, restart: true })
  })

  if (updater) {
    updater.configure({ autoDownload: true, installOnQuit: false, feedUrl })
    relayEvents(updater, options, publish)
  }
  channels.handle('checkUpdate', async () => ({ success: true, result: await checkForAppUpdates() }))
  channels.handle('getUpdateStatus', () => ({ success: true, result: lastEvent }))
  channels.handle('installUpdate', () => installDownloadedUpdate().then(() => ({ success: true })))
}

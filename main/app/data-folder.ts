import { accessSync, constants, mkdirSync, symlinkSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { closeToOthers, ensurePrivateFolder } from '@main/support/private-folder'
import { errorCode } from '@shared/values'

/** They hold the author's text too. One that lies on another disk may be away with it, and the books open all the same. */
const SPARE_FOLDERS = ['backups', 'logs']

/** They are made closed. But a copy of the data folder that came over a disk without modes is open, with all its keys. */
const MADE_CLOSED = [
  ...['auth', 'credential.key', 'jimeng-local', 'local-cloud', 'kept-lists.json', 'open-orders.json'],
  ...['browser-profile', 'browser-rendering', 'Partitions', 'cloud-skills', 'project-skills'],
]

/** The browser locks its profile with a link, and does not start without saying why. Windows has other locks. */
export function assertLinksWork(userDataDir: string): void {
  if (process.platform === 'win32') return
  const link = join(userDataDir, '.link-check')
  try {
    symlinkSync('nowhere', link)
  } catch (error) {
    if (!['EPERM', 'ENOTSUP', 'ENOSYS'].includes(errorCode(error))) return
    const advice =
      'U 盘和移动硬盘常用的 FAT、exFAT 格式都不支持。请把它复制到本机硬盘，并用 PLOTVANE_USER_DATA_DIR 指定。'
    throw new Error(`数据目录所在的磁盘不支持符号链接，浏览器无法在上面运行：${userDataDir}。${advice}`, {
      cause: error,
    })
  }
  unlinkSync(link)
}

/**
 * Closes what holds the author's text and keys to other users. The folder around it may be the author's own, and keeps its mode.
 * Throws a sentence for the author where the studio could not work. A full disk is no such place.
 */
export function prepareDataFolder(userDataDir: string): void {
  try {
    mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
    accessSync(userDataDir, constants.W_OK)
    ensurePrivateFolder(join(userDataDir, 'data'))
  } catch (error) {
    if (errorCode(error) === 'ENOSPC') return
    const advice =
      '它在移动硬盘上时，请先接好硬盘；否则请开放写入权限，或把它复制到可写的位置并用 PLOTVANE_USER_DATA_DIR 指定。'
    throw new Error(`数据目录是只读的，或无法写入：${userDataDir}。${advice}`, { cause: error })
  }
  for (const name of MADE_CLOSED) closeToOthers(join(userDataDir, name))
  for (const name of SPARE_FOLDERS) {
    try {
      ensurePrivateFolder(join(userDataDir, name))
    } catch {
      // Whoever writes there tells of it.
    }
  }
}

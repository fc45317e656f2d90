import { spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SystemShell } from '../types'

const OUTSIDE_SCHEMES = ['http:', 'https:', 'mailto:']

/** What the system is asked to do, with checked addresses and paths. */
interface SystemHands {
  open(target: string): Promise<void>
  reveal(path: string): Promise<void>
}

export function createSystemShell({ open, reveal }: SystemHands = realHands): SystemShell {
  return {
    async openExternal(address) {
      const url = URL.canParse(address) ? new URL(address) : undefined
      if (!url || !OUTSIDE_SCHEMES.includes(url.protocol)) throw new Error('只能打开 http、https 或 mailto 链接')
      await open(url.href)
    },
    async openFolder(path) {
      const folder = resolve(path)
      if (!(await stat(folder)).isDirectory()) throw new Error('只能打开文件夹')
      await open(folder)
    },
    async revealFile(path) {
      const target = resolve(path)
      await stat(target)
      await reveal(target)
    },
  }
}

const realHands: SystemHands = { open: openWithSystem, reveal: revealInFileManager }

async function revealInFileManager(path: string) {
  if (process.platform === 'darwin') return runOpener('open', ['-R', path])
  // It ends with an error code also when it did its work.
  if (process.platform === 'win32') return runOpener('explorer.exe', [`/select,${path}`]).catch(() => {})
  // Commas part the items of a list there.
  const file = pathToFileURL(path).href.replaceAll(',', '%2C')
  const call = '/org/freedesktop/FileManager1 org.freedesktop.FileManager1.ShowItems'.split(' ')
  const message = ['--session', '--print-reply', '--dest=org.freedesktop.FileManager1', '--type=method_call', ...call]
  await runOpener('dbus-send', [...message, `array:string:${file}`, 'string:']).catch(() =>
    openWithSystem(dirname(path)),
  )
}

function openerFor(target: string): [command: string, args: string[]] {
  if (process.platform === 'win32') return ['rundll32.exe', ['url.dll,FileProtocolHandler', target]]
  return [process.platform === 'darwin' ? 'open' : 'xdg-open', [target]]
}

// An opener may live as long as the program that it starts, so only an early failure can be told.
const EARLY_FAILURE_MS = 1500

function openWithSystem(target: string): Promise<void> {
  return runOpener(...openerFor(target))
}

function runOpener(command: string, args: string[]): Promise<void> {
  return new Promise((opened, failed) => {
    const fail = () => failed(new Error('系统中没有可以打开它的程序'))
    const child = spawn(command, args, { stdio: 'ignore', detached: true })
    child.once('error', fail).once('exit', (code) => (code ? fail() : opened()))
    child.unref()
    setTimeout(opened, EARLY_FAILURE_MS)
  })
}

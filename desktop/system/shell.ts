import { spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { SystemShell } from '../types'

const OUTSIDE_SCHEMES = ['http:', 'https:', 'mailto:']

/** `open` gets a checked address or folder and hands it to the system. */
export function createSystemShell(open: (target: string) => Promise<void> = openWithSystem): SystemShell {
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
  }
}

function openerFor(target: string): [command: string, args: string[]] {
  if (process.platform === 'win32') return ['rundll32.exe', ['url.dll,FileProtocolHandler', target]]
  return [process.platform === 'darwin' ? 'open' : 'xdg-open', [target]]
}

// An opener may live as long as the program that it starts, so only an early failure can be told.
const EARLY_FAILURE_MS = 1500

function openWithSystem(target: string): Promise<void> {
  return new Promise((opened, failed) => {
    const fail = () => failed(new Error('系统中没有可以打开它的程序'))
    const child = spawn(...openerFor(target), { stdio: 'ignore', detached: true })
    child.once('error', fail).once('exit', (code) => (code ? fail() : opened()))
    child.unref()
    setTimeout(opened, EARLY_FAILURE_MS)
  })
}

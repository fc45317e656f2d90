import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { builtPath } from '@main/support/installation'

const hashOf = (content: string | Buffer) => `sha256-${createHash('sha256').update(content).digest('base64')}`

async function importMapOf(folder: string): Promise<string> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.js'))
  const entries = names.map(async (name) => [`/assets/${name}`, hashOf(await readFile(`${folder}/${name}`))] as const)
  return JSON.stringify({ integrity: Object.fromEntries(await Promise.all(entries)) })
}

let latest = { page: '', checked: '' }

/**
 * A page loads many of its scripts when they are first needed, and by then a stranger may serve them. So it says which
 * ones it takes.
 */
export async function withCheckedScripts(page: string): Promise<string> {
  // Each build has its own page.
  if (latest.page !== page) {
    const map = await importMapOf(builtPath('ui', 'assets'))
    const checked = page
      .replace("script-src 'self'", `script-src 'self' '${hashOf(map)}'`)
      .replace('<script', `<script type="importmap">${map}</script><script`)
    latest = { page, checked }
  }
  return latest.checked
}

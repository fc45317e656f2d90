import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { stableVqCanvasSessionPartition } from '@shared/canvas/scope-storage'
import type { VqCanvasSession } from '@shared/canvas/session'
import type { Page } from 'playwright-core'
import { attachDriver } from './driver'
import { button, shown } from './home'
import type { Studio } from './studio'

/** Whoever waits for a result asks for its page many times, and attaching anew takes longer than the question. */
const attachedPages = new WeakMap<Studio, Page>()

/** The page of the open canvas. Its window lives in a browser process of the project. */
export async function canvasPage(studio: Studio): Promise<Page> {
  const status = await studio.call('getVqCanvasStatus', undefined)
  const session = status.success && status.result.session
  if (!session) throw new Error('No canvas is open')
  const address = `${session.baseUrl}/`
  const known = attachedPages.get(studio)
  if (known && !known.isClosed() && known.url().startsWith(address)) return known
  const partition = stableVqCanvasSessionPartition(session.scope).replace('persist:', '')
  const { page } = await attachDriver(join(studio.userDataDir, 'Partitions', partition), address)
  attachedPages.set(studio, page)
  return page
}

/** Opens the canvas of the first episode, and answers its page. */
export async function openCanvas(studio: Studio): Promise<Page> {
  const { page } = studio
  await page.evaluate(`location.hash = '#/projects/p1/chapters/c1'`)
  await button(page, '本集制作').press('Enter')
  await shown(page, '砚舟画布 已打开；画布项目和工作流由本机保存')
  return canvasPage(studio)
}

/** The process behind the canvas, which is none of ours. */
export function canvasBackendPid({ sessionId }: VqCanvasSession): number {
  return Number(execFileSync('pgrep', ['-f', '--', `--session-id=${sessionId}`], { encoding: 'utf8' }))
}

/** Of the videos on the author's own account that the host could fetch after a crash. */
export function storedRecords({ userDataDir }: Studio): string[] {
  const db = openDatabase(join(userDataDir, 'jimeng-local/tasks.sqlite'), { readonly: true })
  try {
    const rows = db.prepare<[], { id: string }>('SELECT upstream_history_id AS id FROM jimeng_local_tasks').all()
    return rows.flatMap(({ id }) => id ?? [])
  } finally {
    db.close()
  }
}

// Where an author works: a studio, or one of the tabs of a browser, which share a host.
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Studio } from '../harness/studio'
import type { CloudProcess } from '../harness/team'
import { callWeb, type WebBrowser } from '../harness/web'
import { queryIn } from './studio-database'

export type Machine = Pick<
  Studio,
  'page' | 'call' | 'query' | 'userDataDir' | 'killHost' | 'start' | 'dispose' | 'output' | 'pageErrors'
>

/** The tab alone dies of a kill, with all that it has not saved. */
export async function openTab({ openTab, errors }: WebBrowser, { dataDir }: CloudProcess): Promise<Machine> {
  let page = await openTab()
  const [account = ''] = await readdir(join(dataDir, 'web'))
  const userDataDir = join(dataDir, 'web', account)
  const close = () => page.close()
  return {
    get page() {
      return page
    },
    userDataDir,
    output: '',
    pageErrors: errors,
    call: (member, request) => callWeb(page, member, request),
    query: queryIn(userDataDir),
    killHost: close,
    async start() {
      page = await openTab()
    },
    dispose: close,
  }
}

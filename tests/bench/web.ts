import { cpSync, rmSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startLocalCloud } from '@local-cloud/start'
import { webAddress } from '@main/support/local-cloud-key'
import { createLibrary, openStore, writeLibrary } from './library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 11

/** A browser as far as the backend can tell: it keeps its cookies, and names its page. */
function createVisitor(cloudUrl: string) {
  const cookies = new Map<string, string>()
  return async function visit(path: string, body?: object): Promise<string> {
    const response = await fetch(new URL(path, cloudUrl), {
      method: body ? 'POST' : 'GET',
      redirect: 'manual',
      headers: {
        cookie: [...cookies].map((pair) => pair.join('=')).join('; '),
        'content-type': 'application/json',
        'x-vq-protocol-version': '7',
        'x-vq-csrf-token': cookies.get('vq_csrf_token') ?? '',
        'x-vq-page-id': 'bench',
      },
      body: body && JSON.stringify(body),
    })
    for (const cookie of response.headers.getSetCookie()) {
      const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(cookie) ?? []
      cookies.set(name, value)
    }
    return response.text()
  }
}

async function measureLoad(): Promise<Figure> {
  const root = await mkdtemp(join(tmpdir(), 'plotvane-bench-'))
  const own = join(root, 'own')
  await writeLibrary(own, createLibrary())
  const cloudDir = join(root, 'cloud')
  const signIn = async () => {
    const cloud = await startLocalCloud({ dataDir: cloudDir, record: false })
    const visit = createVisitor(cloud.url)
    await visit(webAddress(cloud.url))
    await visit('/api/vq-web/auth/session')
    const { result } = JSON.parse(
      await visit('/api/vq-web/auth/login', { username: '作者', password: 'bench-password' }),
    )
    return { cloud, visit, accountId: String(result.session.user.id) }
  }
  // The account's folder has its name only once the account is there.
  const { cloud: first, accountId } = await signIn()
  await first.stop()
  const data = join(cloudDir, 'web', accountId, 'data')
  rmSync(data, { recursive: true })
  cpSync(own, data, { recursive: true })

  const { store, ask } = openStore(own)
  const { cloud, visit } = await signIn()
  try {
    const load = async () => {
      const text = await visit('/api/vq-web/workspace?loadId=bench')
      if (!text.includes('"book-49"')) throw new Error(`The browser got no works: ${text.slice(0, 200)}`)
    }
    await load()
    const times = await sideBySide(ROUNDS, {
      reference: () => timed(() => ask('loadWorkspace')),
      measured: () => timed(load),
    })
    return { name: 'Browser loads 50 books of 200 chapters', ...times, against: "the host's own load", atMost: 2 }
  } finally {
    await Promise.all([cloud.stop(), store.close()])
    await rm(root, { recursive: true })
  }
}

export const measureWeb = async (): Promise<Figure[]> => [await measureLoad()]

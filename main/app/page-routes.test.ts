import { join } from 'node:path'
import { writeFileAtomic } from '@main/support/atomic-file'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { createPageRoutes, folderRoute } from './page-routes'

it.each([
  ['/files/声 音.mp3', '', 200, '0123456789'],
  ['/files/声 音.mp3', 'bytes=7-', 206, '789'],
  ['/files/声 音.mp3', 'bytes=0-0', 206, '0'],
  ['/files/声 音.mp3', 'bytes=10-', 416, ''],
  ['/files/..%2Fsecret', '', 404, ''],
  ['/files/a%00', '', 404, ''],
  ['/files/%E0%A4%A', '', 400, ''],
])('answers %s %s with %i', async (path, range, status, body) => {
  const folder = temporaryDirectory()
  await writeFileAtomic(join(folder, 'secret'), 'secret')
  await writeFileAtomic(join(folder, 'served', '声 音.mp3'), '0123456789')
  const routes = createPageRoutes()
  routes.add('/', async () => ({ body: 'interface' }))
  routes.add('/files/', folderRoute(join(folder, 'served')))

  const url = new URL(path, 'https://app.invalid')
  const response = (await routes.serve({ url, method: 'GET', headers: { range } })) ?? { status: 404 }
  expect([response.status ?? 200, Buffer.from(response.body ?? '').toString()]).toEqual([status, body])
})

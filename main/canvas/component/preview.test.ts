import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { serveCanvasPreview } from './preview'

it('serves the pictures of the presets, and no other file', async () => {
  const frontend = temporaryDirectory()
  mkdirSync(join(frontend, 'creative-presets/sub'), { recursive: true })
  for (const name of [
    'secret.png',
    'creative-presets/夜.png',
    'creative-presets/notes.txt',
    'creative-presets/sub/a.png',
  ]) {
    writeFileSync(join(frontend, name), name)
  }
  const ask = async (path: string, method = 'GET') => {
    const url = new URL(`vq-canvas-preview://${path}`)
    const { status = 200, headers } = await serveCanvasPreview({ url, method, headers: {} }, frontend)
    return headers
      ? [status, headers['content-type'], headers['cache-control'], headers['x-content-type-options']]
      : status
  }
  expect(await ask('local/creative-presets/夜.png')).toEqual([200, 'image/png', 'public, max-age=3600', 'nosniff'])
  expect(await ask('local/creative-presets/夜.png', 'POST')).toBe(405)
  expect(await ask('local/creative-presets/gone.webp')).toBe(404)
  const refused = [
    '..%2fsecret.png',
    '%2e%2e%2fsecret.png',
    '..%5csecret.png',
    'sub%2fa.png',
    'sub/a.png',
    'notes.txt',
    '%ff.png',
    '夜.png?x',
  ]
  expect(await Promise.all(refused.map((name) => ask(`local/creative-presets/${name}`)))).toEqual(
    refused.map(() => 400),
  )
  expect(await ask('other/creative-presets/夜.png')).toBe(400)
})

// A ComfyUI server, made up: it takes images and workflows, and has finished each when it is asked the second time.
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { bodyOf, readBody, readForm } from '@local-cloud/http'
import { asRecord, type UnknownRecord } from '@shared/values'
import { onTestFinished } from 'vitest'

export async function startComfyUi(output: { type: string; bytes: Buffer }) {
  const comfy = {
    origin: '',
    /** The names under which images arrived, and their bytes. */
    images: new Map<string, Buffer>(),
    /** What was queued, as it came. */
    prompts: [] as UnknownRecord[],
    /** In place of what the server keeps of a workflow that has ended. */
    entry: {
      status: { completed: true, status_str: 'success' },
      outputs: {
        '3': { images: [{ filename: 'preview.png', subfolder: '', type: 'temp' }] },
        '9': { videos: [{ filename: 'a b.MP4', subfolder: 'day 1', type: 'output' }] },
      },
    } as UnknownRecord,
    /** A status in place of the answer, or an answer to an upload. */
    faults: {} as Record<string, number | UnknownRecord>,
    polls: 0,
    downloads: [] as string[],
  }

  async function answer(request: IncomingMessage, url: URL): Promise<unknown> {
    const body = await readBody(bodyOf(request))
    if (url.pathname === '/system_stats') return {}
    if (url.pathname === '/upload/image') {
      const form = await readForm(body, request.headers['content-type'])
      const image = form.get('image')
      if (!(image instanceof File) || form.get('type') !== 'input') return undefined
      comfy.images.set(image.name, Buffer.from(await image.arrayBuffer()))
      return { name: image.name, subfolder: '', type: 'input' }
    }
    if (url.pathname === '/prompt') {
      comfy.prompts.push(asRecord(JSON.parse(body.toString())))
      return { prompt_id: `prompt/${comfy.prompts.length}` }
    }
    const [, id = ''] = /^\/history\/([^/]+)$/.exec(url.pathname) ?? []
    if (id) return comfy.polls++ ? { [decodeURIComponent(id)]: comfy.entry } : {}
    return undefined
  }

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '/', comfy.origin)
    const fault = comfy.faults[url.pathname]
    if (typeof fault === 'number') return response.writeHead(fault, { location: '/elsewhere' }).end()
    if (url.pathname === '/view') {
      comfy.downloads.push(url.search)
      return response.setHeader('content-type', output.type).end(output.bytes)
    }
    const found = await answer(request, url)
    response.writeHead(found ? 200 : 400, { 'content-type': 'application/json' }).end(JSON.stringify(fault ?? found))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  comfy.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return comfy
}

import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { createInputPreparation, planALocalPaths, planAMediaIds, writeBoundedPlanAResponse } from './inputs'

const signal = new AbortController().signal
const request = { projectId: 'p 1' }

function prepareWith(answer: (address: URL) => Response) {
  const inputsFolder = join(temporaryDirectory(), 'inputs')
  mkdirSync(join(inputsFolder, 'job-of-a-killed-host'), { recursive: true })
  const asked: string[] = []
  const prepare = createInputPreparation({
    serviceOrigin: 'https://web.example',
    inputsFolder,
    async fetchService(address) {
      asked.push(address)
      return answer(new URL(address))
    },
  })
  return { prepare, asked, inputsFolder }
}

it('fetches each medium of a payload once, and deletes the files afterwards', async () => {
  const { prepare, asked, inputsFolder } = prepareWith(
    ({ pathname }) => new Response(pathname, { headers: { 'content-type': 'Image/PNG; charset=x' } }),
  )
  const payload = { firstFrameMediaId: ' m/1 ', nested: [{ MEDIAIDS: ['m2', '', 5, 'm/1'] }] }

  const { inputPayload, inputs, cleanup } = await prepare(payload, signal, request)

  expect(asked).toEqual([
    'https://web.example/api/vq-web/media/m%2F1?projectId=p+1',
    'https://web.example/api/vq-web/media/m2?projectId=p+1',
  ])
  const paths = planALocalPaths(inputPayload)
  expect(paths.map((path) => basename(path))).toEqual(['0.png', '1.png', '0.png'])
  expect(readFileSync(paths[1]!, 'utf8')).toBe('/api/vq-web/media/m2')
  expect(inputs).toMatchObject([
    { index: 0, mediaId: 'm/1', mimeType: 'image/png', byteSize: 23, status: 'resolved' },
    { index: 1, mediaId: 'm2' },
    { index: 2, mediaId: 'm/1', status: 'resolved' },
  ])
  await cleanup?.()
  expect(readdirSync(inputsFolder)).toEqual([])
  // Without media there is nothing to prepare.
  expect(await prepare({ prompt: 'x' }, signal, request)).toEqual({
    inputs: [],
    inputPayload: { prompt: 'x' },
  })
})

it('says which input has failed and leaves no folder', async () => {
  const { prepare, inputsFolder } = prepareWith(({ pathname }) =>
    pathname.endsWith('gone') ? new Response('', { status: 404 }) : new Response('bytes'),
  )
  await expect(prepare({ mediaIds: ['there', 'gone', 'later'] }, signal, request)).rejects.toMatchObject({
    message: 'Plan A media download failed with HTTP 404',
    inputs: [
      { index: 0, mediaId: 'there', status: 'resolved' },
      { index: 1, mediaId: 'gone', status: 'failed', error: 'Plan A media download failed with HTTP 404' },
    ],
  })
  expect(readdirSync(inputsFolder)).toEqual([])
})

it('finds the ids of media by their keys, within limits', () => {
  const deep = (levels: number): object => (levels ? { next: deep(levels - 1) } : { mediaId: 'm' })
  expect(planAMediaIds({ lastFrameMediaIds: ['a', { videoMediaId: 'b' }], mediaId: 'x'.repeat(129) })).toEqual(['b'])
  expect(planAMediaIds({ referenceMediaIds: ['x'.repeat(128)] })).toHaveLength(1)
  expect(planAMediaIds(deep(31))).toEqual(['m'])
  expect(() => planAMediaIds(deep(32))).toThrow('exceed the allowed complexity')
  expect(() => planAMediaIds({ mediaIds: Array(17).fill('m') })).toThrow('exceed the allowed complexity')
})

it('stops a download at its limit, whatever length was declared', async () => {
  const folder = temporaryDirectory()
  const write = (name: string, body: string, headers = {}) =>
    writeBoundedPlanAResponse(new Response(body, { headers }), join(folder, name), signal, 4)
  await expect(write('fits', 'four')).resolves.toBe(4)
  await expect(write('fits', 'four')).rejects.toMatchObject({ code: 'EEXIST' })
  await expect(write('long', 'fives')).rejects.toThrow('Plan A media exceeds the local input limit')
  await expect(write('declared', 'four', { 'content-length': '5' })).rejects.toThrow('exceeds the local input limit')
  expect(existsSync(join(folder, 'declared'))).toBe(false)
  await expect(write('empty', '')).rejects.toThrow('Plan A media download was empty')
})

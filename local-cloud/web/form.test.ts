/*
 * Tests receiveForm with a body that the platform's own FormData and Response encode, cut into
 * pieces of a chosen size.
 */
import { readFile, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { expect, test } from 'vitest'
import { receiveForm } from './form'

async function* inPieces(bytes: Buffer, size: number) {
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size)
}

/**
 * These 200 characters take 600 bytes, so the file needs a shorter name on disk while the form
 * still reports the full one.
 */
const LONG_NAME = `${'空'.repeat(200)}.txt`

async function aForm() {
  const form = new FormData()
  // It holds all that parts a form, but for the boundary itself.
  const book = Buffer.concat([Buffer.from('\r\n--\r\n\r\n长夜'), Buffer.from([0, 255, 13]), Buffer.from('\r\n--')])
  form.set('payload', '{"projectId":"p1"}\r\n')
  form.append('files', new File([book], '../../长"夜".txt'))
  form.append('files', new File([], LONG_NAME))
  const response = new Response(form)
  const type = response.headers.get('content-type') ?? ''
  return { book, type, bytes: Buffer.from(await response.arrayBuffer()) }
}

// Pieces of 1 and 7 bytes split every boundary, and 100,000 bytes hold the whole form at once.
test.each([1, 7, 64, 100_000])('a form that arrives %i bytes at a time is read whole', async (size) => {
  const { book, type, bytes } = await aForm()
  const { fields, files, folder } = await receiveForm(inPieces(bytes, size), type)
  expect(fields).toEqual({ payload: '{"projectId":"p1"}\r\n' })
  expect(files.map(({ field, name }) => [field, name])).toEqual([
    ['files', '../../长"夜".txt'],
    ['files', LONG_NAME],
  ])
  expect(await Promise.all(files.map(({ path }) => readFile(path)))).toEqual([book, Buffer.alloc(0)])
  // Each file has its own folder inside the form's, so the '../../' in a name led nowhere.
  expect(files.every(({ path }) => dirname(dirname(path)) === folder)).toBe(true)
  await rm(folder, { recursive: true })
})

test('a form that breaks off is refused', async () => {
  const { type, bytes } = await aForm()
  // Without its last 40 bytes the form has no complete closing boundary, and the pieces run out
  // during the search for it.
  const half = inPieces(bytes.subarray(0, bytes.length - 40), 64)
  await expect(receiveForm(half, type)).rejects.toThrow('上传内容不完整')
})

/*
 * Runs the materializing of images against a test workspace with real files on disk. Results that
 * are not undefined also pass through the schema, so a malformed reference fails a test even where
 * its fields are not compared.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { openTestWorkspace } from '@main/workspace/testing'
import { vqCanvasImageReferenceSchema } from '@shared/canvas/image-reference'
import { expect, it } from 'vitest'
import { type MaterializeOptions, materializeVqCanvasImageReference } from './materialize'

/**
 * Starts with the JPEG signature, so files named .png below are in truth JPEG.
 */
const JPEG = Buffer.from('\xff\xd8\xff\xe0 picture', 'latin1')
const FOLDER = 'assets/projects/p1/props'

function openImages() {
  const { store, dataDirectory } = openTestWorkspace()
  const write = (path: string, bytes = JPEG) => {
    mkdirSync(dirname(join(dataDirectory, path)), { recursive: true })
    writeFileSync(join(dataDirectory, path), bytes)
  }
  const materialize = async (input: string, options: Partial<MaterializeOptions> = {}) => {
    const reference = await materializeVqCanvasImageReference('p1', input, { workspace: store, ...options })
    return reference && vqCanvasImageReferenceSchema.parse(reference)
  }
  return { dataDirectory, write, materialize }
}

it('keeps one copy of each content, and notices that a file was replaced', async () => {
  const { dataDirectory, write, materialize } = openImages()
  write(`${FOLDER}/a/bell.png`)
  write(`${FOLDER}/b/bell.png`)
  const first = await materialize(`${FOLDER}/a/bell.png`)
  const twin = await materialize(`${FOLDER}/b/bell.png`)
  expect(first).toMatchObject({ mime: 'image/jpeg', label: 'bell.png', status: 'active', sizeBytes: JPEG.length })
  expect(first?.source).toMatch(/^\/vq-canvas-imports\/p1\/[\da-f]{64}\/bell\.jpg$/)
  expect(twin?.source).toBe(first?.source)

  // Leads from the address that the canvas uses back to the file on disk.
  const fileOf = (source = '') =>
    join(dataDirectory, 'tidewren-canvas', source.replace('/vq-canvas-imports/', 'imports/'))
  expect(readFileSync(fileOf(first?.source))).toEqual(JPEG)
  rmSync(fileOf(first?.source))
  // The source is unchanged and its entry still cached, but the copy is gone. It has to be written
  // again under the same name, with no temporary file left beside it.
  expect(await materialize(`${FOLDER}/a/bell.png`)).toEqual(first)
  expect(readdirSync(dirname(fileOf(first?.source)))).toEqual(['bell.jpg'])

  // Twice the length changes the size in the version, so this holds even if both writes have the
  // same time.
  write(`${FOLDER}/a/bell.png`, Buffer.concat([JPEG, JPEG]))
  expect((await materialize(`${FOLDER}/a/bell.png`))?.sha256).not.toBe(first?.sha256)
})

it('describes what it cannot read, and refuses what is no image or lies behind a link', async () => {
  const { dataDirectory, write, materialize } = openImages()
  const cloud = { cloudProjectId: 'cp', cloudNodeId: 'cn', cloudMediaId: 'cm', sha256: 'd'.repeat(64), revision: 3 }
  const hash = 'A'.repeat(64)
  expect(await materialize(`${FOLDER}/gone.png`)).toMatchObject({ status: 'unresolved', mime: 'image/png' })
  expect(await materialize('https://media.invalid/a.png', { cloud })).toMatchObject({
    assetId: 'cloud-media:cm',
    status: 'active',
    revision: 3,
  })
  // The digest in the path becomes the id, in lower case, though no file is there.
  expect(await materialize(`/vq-canvas-imports/p1/${hash}/a.png`)).toMatchObject({
    assetId: `sha256:${hash.toLowerCase()}`,
    status: 'unresolved',
  })
  // Names that Windows reserves, a dot at the end, a colon, a way out of the folder and an empty
  // segment.
  for (const name of ['con.png', 'a/aux', 'lpt³', 'ends.', 'a:b.png', '../../x.png', 'a//b.png']) {
    expect(await materialize(`${FOLDER}/${name}`), name).toBeUndefined()
  }

  // Text of an SVG that claims to be PNG.
  const drawing = `data:image/png;base64,${Buffer.from('<svg/>').toString('base64')}`
  await expect(materialize(drawing)).rejects.toThrow('MANAGED_REFERENCE_IMAGE_SIGNATURE_INVALID')
  write('secret.png')
  mkdirSync(join(dataDirectory, FOLDER), { recursive: true })
  // The link lies inside the assets folder but leads to a file outside it. That throws, whereas a
  // file that is merely gone is described.
  symlinkSync(join(dataDirectory, 'secret.png'), join(dataDirectory, FOLDER, 'link.png'))
  await expect(materialize(`${FOLDER}/link.png`)).rejects.toThrow('画布参考文件路径包含符号链接')
})

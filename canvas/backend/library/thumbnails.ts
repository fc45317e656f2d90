/*
 * Shrinks an image to WebP and keeps it under a name hashed from path, size and modification time,
 * so a changed file gets a new address and an unchanged one is found again.
 */
import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { createGate } from '@shared/async/gate'
import type { MediaLibrary } from './media'

const WIDTH = 480

/**
 * Half of the available processors, but at least one: 8 give 4, 1 gives 1.
 */
const gate = createGate(Math.max(1, availableParallelism() >> 1))

/** A small picture of an image file, made once for each state of the file. Answers its address. */
export async function thumbnailOf(media: MediaLibrary, file: string): Promise<string> {
  const { size, mtimeMs } = await stat(file)
  const name = `${createHash('sha256').update(`${file}\0${size}\0${mtimeMs}`).digest('hex').slice(0, 32)}.webp`
  const address = media.addressOf('thumbnails', name)
  return gate.run(async () => {
    if (await media.locate(address)) return address
    const { default: sharp } = await import('sharp')
    const small = sharp(file).rotate().resize({ width: WIDTH, withoutEnlargement: true }).webp({ quality: 80 })
    return media.keep('thumbnails', name, [await small.toBuffer()])
  })
}

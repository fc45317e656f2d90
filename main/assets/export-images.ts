import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomic } from '@main/support/atomic-file'
import { createGate } from '@shared/async/gate'
import type { ImageExportOutcome } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { bufferFromDataUrl, imageExtensionFromDataUrl } from './data-urls'
import { sanitizeSegment } from './paths'

const EXPORT_IMAGE_CONCURRENCY = 4
const IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'gif', 'avif']
/** Chinese takes three bytes a character, and the temporary name must fit into 255 bytes too. */
const MAX_STEM_LENGTH = 64

export interface ImageExport {
  images: { name: string; image: string }[]
  directoryPath: string
  fallbackName: string
  resolveImage(value: string): Promise<string>
}

export function sanitizeExportImageName(name: string, fallback: string): string {
  const stemOf = (text: string) => sanitizeSegment([...text].slice(0, MAX_STEM_LENGTH).join(''), '')
  return stemOf(name) || stemOf(fallback) || 'image'
}

function firstFree(stem: string, isTaken: (candidate: string) => boolean): string {
  for (let index = 1; ; index++) {
    const candidate = index === 1 ? stem : `${stem}-${index}`
    if (!isTaken(candidate)) return candidate
  }
}

/** Hands out paths without extension. Names that differ in case only are one file on most systems. */
function createReservations(directory: string): (stem: string) => string {
  const reserved = new Set<string>()
  const isTaken = (path: string) =>
    reserved.has(path.toLowerCase()) || IMAGE_EXTENSIONS.some((ext) => existsSync(`${path}.${ext}`))
  return (stem) => {
    const path = firstFree(join(directory, stem), isTaken)
    reserved.add(path.toLowerCase())
    return path
  }
}

async function writeImage(dataUrl: string, stem: string): Promise<string> {
  const ext = imageExtensionFromDataUrl(dataUrl)
  const filePath = `${firstFree(stem, (path) => existsSync(`${path}.${ext}`))}.${ext}`
  await writeFileAtomic(filePath, bufferFromDataUrl(dataUrl))
  return filePath
}

/** Writes no image over a file, and goes on past those that fail. */
export async function exportImages(job: ImageExport): Promise<ImageExportOutcome> {
  const { images, directoryPath, fallbackName, resolveImage } = job
  const reserve = createReservations(directoryPath)
  const writers = createGate(EXPORT_IMAGE_CONCURRENCY)
  const outcomes = await Promise.all(
    images.map(({ name, image }) => {
      const stem = reserve(sanitizeExportImageName(name, fallbackName))
      return writers
        .run(async () => writeImage(await resolveImage(image), stem))
        .catch((error) => ({ name: name || fallbackName, error: errorMessage(error, '导出失败') }))
    }),
  )
  const filePaths = outcomes.filter((outcome) => typeof outcome === 'string')
  const failures = outcomes.filter((outcome) => typeof outcome !== 'string')
  return { directoryPath, exportedCount: filePaths.length, failedCount: failures.length, filePaths, failures }
}

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { bufferFromDataUrl, imageExtensionFromDataUrl } from '@main/asset-files/data-urls'
import { sanitizeSegment } from '@main/asset-files/paths'
import { writeFileAtomic } from '@main/support/atomic-file'
import { createGate } from '@shared/async/gate'
import type { ImageExportOutcome } from '@shared/images/types'
import { getErrorMessage } from '@shared/logging/error-message'

const EXPORT_IMAGE_CONCURRENCY = 4
const IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'gif', 'avif']
/** Chinese takes three bytes a character, and the temporary name must fit into 255 bytes too. */
const MAX_STEM_LENGTH = 64

export interface ExportContent {
  bytes: Uint8Array
  ext: string
}

export interface ExportJob {
  name: string
  fallbackName: string
  read(): Promise<ExportContent>
}

interface ImageExport {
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

async function writeUnderFreeName({ bytes, ext }: ExportContent, stem: string): Promise<string> {
  const filePath = `${firstFree(stem, (path) => existsSync(`${path}.${ext}`))}.${ext}`
  await writeFileAtomic(filePath, bytes)
  return filePath
}

export function imageContent(dataUrl: string): ExportContent {
  return { ext: imageExtensionFromDataUrl(dataUrl), bytes: bufferFromDataUrl(dataUrl) }
}

/** Writes over no file, and goes on past the jobs that fail. Each job comes back with its path or its error. */
export function runExport<Job extends ExportJob>(jobs: Job[], directoryPath: string) {
  const reserve = createReservations(directoryPath)
  const writers = createGate(EXPORT_IMAGE_CONCURRENCY)
  return Promise.all(
    jobs.map((job): Promise<Job & { filePath?: string; error?: string }> => {
      const stem = reserve(sanitizeExportImageName(job.name, job.fallbackName))
      return writers
        .run(async () => ({ ...job, filePath: await writeUnderFreeName(await job.read(), stem) }))
        .catch((error) => ({ ...job, error: getErrorMessage(error, '导出失败') }))
    }),
  )
}

export async function exportImages(request: ImageExport): Promise<ImageExportOutcome> {
  const { images, directoryPath, fallbackName, resolveImage } = request
  const jobs = images.map(({ name, image }) => ({
    name,
    fallbackName,
    read: () => resolveImage(image).then(imageContent),
  }))
  const outcomes = await runExport(jobs, directoryPath)
  const filePaths = outcomes.flatMap(({ filePath }) => filePath ?? [])
  const failures = outcomes.flatMap(({ name, error }) => (error ? { name: name || fallbackName, error } : []))
  return { directoryPath, exportedCount: filePaths.length, failedCount: failures.length, filePaths, failures }
}

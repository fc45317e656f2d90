import { randomUUID } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { safeCanvasPath } from '@shared/canvas/local-media'
import { asRecord, asText } from '@shared/values'
import { missingDataError } from '@shared/workspace/keep-open'
import type { GatewayClient } from '../gateway'
import { fileWithin, mimeTypeOf } from '../http/files'

const LIBRARY = '/library/media/'
const OUTPUT = '/output/'
const ASSETS = '/api/vq/assets/'

type MediaFolder = 'images' | 'audio' | 'thumbnails'

interface MediaPlaces {
  projectId: string
  libraryDir: string
  outputsDir: string
}

/** Where a medium lies. Small ones of a project can stand in its records themselves. */
type MediumSource = { file: string } | { dataUrl: string }

/** All media that the canvas shows: the project's assets, what its cards have made, and nothing else. */
export class MediaLibrary {
  readonly #places: MediaPlaces
  readonly #gateway: GatewayClient

  constructor(places: MediaPlaces, gateway: GatewayClient) {
    this.#places = places
    this.#gateway = gateway
  }

  /** Nothing when the address stands for no medium on this machine. */
  async locate(address: string): Promise<MediumSource | undefined> {
    if (address.startsWith(ASSETS)) return this.#locateAsset(decodeURIComponent(address.slice(ASSETS.length)))
    const places = await this.#placesOf(safeCanvasPath(address) ?? '')
    const files = await Promise.all(places.map(([folder, path]) => fileWithin(folder, path)))
    const file = files.find(Boolean)
    return file ? { file } : undefined
  }

  /** The folders in which it can lie, each with the path from there. */
  async #placesOf(path: string): Promise<[folder: string, path: string][]> {
    const { libraryDir, outputsDir, projectId } = this.#places
    if (path.startsWith(LIBRARY)) return [[join(libraryDir, 'media'), path.slice(LIBRARY.length)]]
    if (!path.startsWith(OUTPUT)) return []
    const output = path.slice(OUTPUT.length)
    // What comes from the author's own Jimeng account names its chapter.
    if (output.startsWith(`${projectId}/`)) return [[outputsDir, output.slice(projectId.length + 1)]]
    // After a crash the host may put a video into the folder of the chapter that is open by then.
    const chapters = await readdir(outputsDir).catch(() => [])
    return chapters.map((chapter) => [join(outputsDir, chapter), output])
  }

  async #locateAsset(assetId: string): Promise<MediumSource | undefined> {
    const { source } = await this.#gateway.postJson('/api/v2/vq/reference-local', { assetId })
    const { dataUrl, rootPath, relativePath } = asRecord(source)
    if (dataUrl) return { dataUrl: asText(dataUrl) }
    const file = rootPath && relativePath ? await fileWithin(asText(rootPath), asText(relativePath)) : undefined
    return file ? { file } : undefined
  }

  async readDataUrl(address: string): Promise<string> {
    const source = await this.locate(address)
    if (!source) throw new Error('有一份参考素材已经找不到，请移除后重试。')
    if ('dataUrl' in source) return source.dataUrl
    return `data:${mimeTypeOf(source.file)};base64,${await readFile(source.file, 'base64')}`
  }

  addressOf(kind: MediaFolder, name: string): string {
    return `${LIBRARY}${this.#places.projectId}/${kind}/${name}`
  }

  /** Writes a whole file or none, and answers its address. */
  async keep(kind: MediaFolder, name: string, content: AsyncIterable<Uint8Array> | Iterable<Uint8Array>) {
    const { libraryDir, projectId } = this.#places
    const folder = join(libraryDir, 'media', projectId, kind)
    const partial = join(folder, `.${name}-${randomUUID()}.part`)
    // Else a new folder in the place of a disk that is away would take what was paid for.
    if (!existsSync(libraryDir)) throw missingDataError(libraryDir)
    await mkdir(folder, { recursive: true })
    try {
      await pipeline(content, createWriteStream(partial, { flags: 'wx', flush: true }))
      await rename(partial, join(folder, name))
    } finally {
      await rm(partial, { force: true })
    }
    return this.addressOf(kind, name)
  }
}

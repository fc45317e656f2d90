import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { UnknownRecord } from '@shared/values'
import { codexImageExtension, type ManagedCodexImage, validateManagedCodexImages } from './images'

const MANAGED_CODEX_MAX_OUTPUT_SCHEMA_BYTES = 256 * 1024

export interface StagedCodexArtifacts {
  imagePaths: string[]
  outputSchemaPath?: string
}

export const writeJobFile = (path: string, content: string | Uint8Array) =>
  writeFile(path, content, { flag: 'wx', mode: 0o600 })

/** Writes what the agent is to read beside its prompt. Nothing is written when an image is refused. */
export async function stageManagedCodexArtifacts(
  jobFolder: string,
  images: readonly ManagedCodexImage[] = [],
  outputSchema?: UnknownRecord,
): Promise<StagedCodexArtifacts> {
  validateManagedCodexImages(images)
  const inputs = join(jobFolder, 'inputs')
  const imagePaths = images.map((image, index) =>
    join(inputs, `input-${String(index + 1).padStart(2, '0')}.${codexImageExtension(image)}`),
  )
  if (images.length > 0) await mkdir(inputs, { mode: 0o700 })
  for (const [index, { bytes }] of images.entries()) await writeJobFile(imagePaths[index]!, bytes)
  if (!outputSchema) return { imagePaths }

  const schema = JSON.stringify(outputSchema)
  if (Buffer.byteLength(schema) > MANAGED_CODEX_MAX_OUTPUT_SCHEMA_BYTES) {
    throw new Error('MANAGED_CODEX_OUTPUT_SCHEMA_TOO_LARGE')
  }
  const outputSchemaPath = join(jobFolder, 'output-schema.json')
  await writeJobFile(outputSchemaPath, schema)
  return { imagePaths, outputSchemaPath }
}

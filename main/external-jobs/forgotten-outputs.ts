import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '@main/support/missing'

/** Those of all services, and those that were set aside as damaged. */
export const OUTBOX_FILE_PREFIX = 'desktop_upload_outbox'

/** Deletes what a program has finished after a hard end of the host, and no journal knows. */
export async function deleteForgottenOutputs(userDataDir: string, outputsFolder: string): Promise<void> {
  const outputs = (await unlessMissing(readdir(outputsFolder))) ?? []
  if (!outputs.length) return
  const journals = (await readdir(userDataDir)).filter((name) => name.startsWith(OUTBOX_FILE_PREFIX))
  const texts = await Promise.all(journals.map((name) => readFile(join(userDataDir, name), 'utf8')))
  const forgotten = outputs.filter((name) => !texts.some((text) => text.includes(name)))
  await Promise.all(forgotten.map((name) => rm(join(outputsFolder, name), { force: true })))
}

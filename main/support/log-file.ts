import { appendFile, rename, stat } from 'node:fs/promises'

/** A log that would outgrow `maxBytes` first becomes `<name>.previous.<extension>`, replacing the one before. */
export async function appendToLog(file: string, text: string, maxBytes: number): Promise<void> {
  const size = (await stat(file).catch(() => undefined))?.size
  if (size !== undefined && size + Buffer.byteLength(text) > maxBytes) {
    await rename(file, file.replace(/\.\w+$/, '.previous$&')).catch(() => {})
  }
  await appendFile(file, text, { mode: 0o600 })
}

import { open } from 'node:fs/promises'

/** It is there before anything is written: one that is only being opened when that fails could come after its removal. */
export async function createNewFile(path: string, { mode, flush = false }: { mode?: number; flush?: boolean } = {}) {
  const file = await open(path, 'wx', mode)
  return file.createWriteStream({ flush })
}

import { createHash } from 'node:crypto'

/** Twelve digits of the text's hash: another text has another revision, and nobody has to keep count. */
export const textRevision = (text: string) =>
  Number.parseInt(createHash('sha256').update(text).digest('hex').slice(0, 12), 16)

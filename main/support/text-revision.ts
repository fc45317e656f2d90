import { sha256Of } from './file-digests'
/** Twelve digits of the text's hash: another text has another revision, and nobody has to keep count. */
export const textRevision = (text: string) => Number.parseInt(sha256Of(text).slice(0, 12), 16)

// The browser takes seconds over a library that comes through its pipe, and a moment over one that lies in a file.
import { createCipheriv, randomBytes, randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { cut, LAST, RECEIVE_FUNCTION } from '../wire'
import { ignoreGone } from './patience'
import type { Session } from './protocol'

/** Inside the profile, which even a confined browser may read. */
export const parcelFolderOf = (profileDir: string) => join(profileDir, 'parcels')

const NEW_INPUT = `Object.assign(document.createElement('input'), { type: 'file' })`
const UNPACK = `async function (secret, iv) {
  const key = await crypto.subtle.importKey('raw', Uint8Array.from(secret), 'AES-GCM', false, ['decrypt'])
  const sealed = await this.files[0].arrayBuffer()
  const bytes = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: Uint8Array.from(iv) }, key, sealed)
  this.piece = new TextDecoder().decode(bytes)
}`
const HAND_OVER = `function () {
  const { piece } = this
  delete this.piece
  ${RECEIVE_FUNCTION}(piece)
}`

/** Sealed with a key that is used once and never stored, since a hard stop leaves the file behind. */
function* seal(text: string, secret: Buffer, iv: Buffer): Generator<Buffer, void> {
  const cipher = createCipheriv('aes-256-gcm', secret, iv)
  yield cipher.update(LAST)
  for (const part of cut(text)) yield cipher.update(part)
  yield cipher.final()
  yield cipher.getAuthTag()
}

/** Brings a message to a document, as one piece. When it rejects, the document has not received it. */
export async function sendParcel(session: Session, uniqueContextId: string, folder: string, text: string) {
  const [path, secret, iv] = [join(folder, randomUUID()), randomBytes(32), randomBytes(12)]
  const { objectId } = (await session.send('Runtime.evaluate', { uniqueContextId, expression: NEW_INPUT })).result
  if (!objectId) throw new Error('the page made no file input')
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeFile(path, seal(text, secret, iv), { mode: 0o600 })
    await session.send('DOM.setFileInputFiles', { objectId, files: [path] })
    const { exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: UNPACK,
      arguments: [{ value: [...secret] }, { value: [...iv] }],
      awaitPromise: true,
    })
    if (exceptionDetails) throw new Error('the page could not read the file')
    session.send('Runtime.callFunctionOn', { objectId, functionDeclaration: HAND_OVER, silent: true }).catch(ignoreGone)
  } finally {
    session.send('Runtime.releaseObject', { objectId }).catch(ignoreGone)
    // What cannot be removed now goes at the next start.
    await rm(path, { force: true }).catch(() => {})
  }
}

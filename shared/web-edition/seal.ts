// A page can outlive the local cloud, and then any user of this machine may listen on its port. So page and cloud seal
// what they tell each other with a key that came with the page. A stranger can neither read it nor answer in its place.

/** In the page: the id of its key, the key, the life of the cloud, and the word of its event streams. */
export const SEAL_META = 'vq-seal'

/** In a request: the id, the life for which it was sealed, and what else the request says but for its body. */
export const SEALED_HEADER = 'x-vq-sealed'

/** In its answer: the life of the cloud, sealed for this request. */
export const SEAL_PROOF_HEADER = 'x-vq-seal-proof'

/** What a page would say in the open: the query of the address, and the headers. */
export interface SealedHead {
  search: string
  headers: Record<string, string>
}

/** In the address of an event stream: the id of each page's key. */
export const SEAL_ID = 'seal'

/** What a stream tells first: the words, by these ids. Events of a stream without the word are a stranger's. */
export const STREAM_PROOF = 'x-vq-stream-proof'

/** A body is sealed in pieces of this size, so that a large one can go through while it arrives. */
export const PIECE_BYTES = 1024 * 1024

const IV_BYTES = 12
const TAG_BYTES = 16

/** By so much a piece grows. */
export const SEAL_BYTES = IV_BYTES + TAG_BYTES

type Bytes = Uint8Array<ArrayBuffer>

export type SealKey = Awaited<ReturnType<typeof readSealKey>>

/** `key` is 32 bytes in hexadecimal digits. */
export function readSealKey(key: string) {
  const bytes = Uint8Array.from(key.match(/../g) ?? [], (digits) => Number.parseInt(digits, 16))
  return crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt', 'decrypt'])
}

const encode = (text: string) => new TextEncoder().encode(text)

/** The facts are what the sealed bytes are for. They open for nothing else. */
const algorithm = (iv: Bytes, facts: readonly unknown[]) => ({
  name: 'AES-GCM',
  iv,
  additionalData: encode(JSON.stringify(facts)),
})

export async function seal(key: SealKey, content: Bytes, ...facts: unknown[]): Promise<Bytes> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES))
  const sealed = new Uint8Array(await crypto.subtle.encrypt(algorithm(iv, facts), key, content))
  const whole = new Uint8Array(IV_BYTES + sealed.length)
  whole.set(iv)
  whole.set(sealed, IV_BYTES)
  return whole
}

/** Rejects what another key has sealed, or for something else. */
export async function unseal(key: SealKey, sealed: Bytes, ...facts: unknown[]): Promise<Bytes> {
  const iv = sealed.slice(0, IV_BYTES)
  return new Uint8Array(await crypto.subtle.decrypt(algorithm(iv, facts), key, sealed.subarray(IV_BYTES)))
}

/** For headers. */
export async function sealText(key: SealKey, text: string, ...facts: unknown[]): Promise<string> {
  return btoa(String.fromCharCode(...(await seal(key, encode(text), ...facts))))
}

export async function unsealText(key: SealKey, sealed: string, ...facts: unknown[]): Promise<string> {
  const bytes = Uint8Array.from(atob(sealed), (character) => character.charCodeAt(0))
  return new TextDecoder().decode(await unseal(key, bytes, ...facts))
}

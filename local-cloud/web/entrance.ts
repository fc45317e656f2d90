import { readFile } from 'node:fs/promises'
import { accessKey, isLocalProof, isSigned } from '@main/support/local-cloud-key'
import { ACCESS_KEY_ITEM } from '@shared/web-edition/page-proof'

const hexPort = (port: number) => port.toString(16).toUpperCase().padStart(4, '0')

/**
 * Whether another user of the machine holds the other end of a connection, as far as the system tells. That end may have
 * any address of this machine, in the old form or the new one.
 */
async function isOfAnotherUser(remotePort: number, port: number): Promise<boolean> {
  const lists = ['/proc/net/tcp', '/proc/net/tcp6'].map((file) => readFile(file, 'utf8').catch(() => ''))
  const ends = new RegExp(`: \\w+:${hexPort(remotePort)} \\w*0100007F:${hexPort(port)}(?: +\\S+){4} +(\\d+)`, 'g')
  const owners = [...(await Promise.all(lists)).join('\n').matchAll(ends)].map(([, uid]) => Number(uid))
  return owners.some((uid) => uid !== process.getuid?.())
}

/** Lets browsers in that come with the key of an address. */
export function createEntrance() {
  const used = new Set<string>()

  async function isGood(key: string, port: number, remotePort: number): Promise<boolean> {
    if (isLocalProof(key, 'web', port)) return true
    const [code = '', ...signed] = key.split('.')
    const isFresh = isSigned(signed.join('.'), 'web-once', port, code) && !used.has(code)
    if (!isFresh || (await isOfAnotherUser(remotePort, port))) return false
    used.add(code)
    return true
  }

  return {
    /** A page that keeps the access key where its origin alone can read it, and out of the address and the history. */
    async open(key: string, path: string, { port, remotePort }: { port: number; remotePort: number }): Promise<string> {
      const [item, value, next] = [
        ACCESS_KEY_ITEM,
        (await isGood(key, port, remotePort)) ? accessKey(port) : '',
        path.replace(/^\/+/, '/'),
      ].map((text) => JSON.stringify(text).replaceAll('<', '\\u003c'))
      const keep = value === '""' ? '' : `try { localStorage.setItem(${item}, ${value}) } catch {}`
      return `<!doctype html><meta charset="utf-8"><script>${keep}\nlocation.replace(${next})</script>`
    },
  }
}

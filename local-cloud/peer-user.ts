import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'

const LISTS = ['/proc/net/tcp', '/proc/net/tcp6']

const hexPort = (port: number) => port.toString(16).toUpperCase().padStart(4, '0')

function hexAddress(address: string): string {
  const bytes = address.replace('::ffff:', '').split('.').map(Number)
  return Buffer.from(bytes.reverse()).toString('hex').toUpperCase()
}

function readList(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}

function findUser({ localPort = 0, remotePort = 0, remoteAddress = '' }: Socket): number | undefined {
  // Either list may hold the other end, since a program can name this machine in the old form or in the new one.
  const end = `${hexAddress(remoteAddress)}:${hexPort(remotePort)} \\w*0100007F:${hexPort(localPort)}`
  const [, user] = new RegExp(`: \\w*${end}(?: +\\S+){4} +(\\d+)`).exec(LISTS.map(readList).join('\n')) ?? []
  return user === undefined ? undefined : Number(user)
}

const users = new WeakMap<Socket, { user: number | undefined }>()

/** Which user of this machine holds the other end of a connection, as far as the system tells. */
export function peerUserOf(socket: Socket): number | undefined {
  const known = users.get(socket) ?? { user: findUser(socket) }
  users.set(socket, known)
  return known.user
}

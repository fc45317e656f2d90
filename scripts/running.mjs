// Which processes run the program. They go on loading its files, so those change only when all have ended.
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { ROOT, readText } from './project.mjs'

/** One file for every such process: its name is a port, and its text what that port answers. */
const RUNNING = join(ROOT, '.cache', 'running')
const ANSWER_WITHIN_MS = 2000

/** A port closes with its process, however that ends. A process id may soon be another's. */
export async function noteRunning() {
  const token = randomUUID()
  const server = createServer((visitor) => visitor.on('error', () => {}).end(token)).unref()
  try {
    await once(server.listen(0, '127.0.0.1'), 'listening')
    mkdirSync(RUNNING, { recursive: true })
    writeFileSync(join(RUNNING, String(server.address().port)), token)
  } catch {
    // The program starts on a full disk too.
  }
}

function forget(name) {
  try {
    rmSync(join(RUNNING, name), { force: true })
  } catch {
    // Another user of the computer has left it.
  }
}

function isAnswered(name) {
  const token = readText(join(RUNNING, name))
  return new Promise((resolve) => {
    const socket = connect(Number(name), '127.0.0.1')
    const settle = (isRunning) => {
      resolve(isRunning)
      socket.destroy()
    }
    socket.setTimeout(ANSWER_WITHIN_MS, () => settle(false))
    socket.on('data', (answer) => settle(String(answer) === token)).on('close', () => settle(false))
    socket.on('error', () => forget(name))
  })
}

export async function isNotedRunning() {
  const noted = existsSync(RUNNING) ? readdirSync(RUNNING) : []
  return (await Promise.all(noted.map(isAnswered))).includes(true)
}

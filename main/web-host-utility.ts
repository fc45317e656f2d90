// The process in which the local cloud runs the studio's host for one account that works in browsers.
import { connectToHost } from '@main/support/utility-process'
import { sanitizeLog } from '@shared/logging/redact'
import { errorMessage } from '@shared/values'
import { wireServices } from './services'
import type { FromWebHost, ToWebHost } from './web-host/messages'
import { type RunningWebHost, startWebHost } from './web-host/start'

// Ctrl+C reaches every process of a terminal. This one ends with its cloud, once all is saved.
process.on('SIGINT', () => {})

const cloud = connectToHost<FromWebHost, ToWebHost>()
let host: Promise<RunningWebHost> | undefined

/** A library in one message takes ten times as long as in such pieces. */
const PIECE_BYTES = 256 * 1024

function sendAnswer({ id, answer }: Extract<FromWebHost, { type: 'answer' }>): void {
  const { json } = answer
  let sent = 0
  for (; json.length - sent > PIECE_BYTES; sent += PIECE_BYTES)
    cloud?.send({ type: 'piece', id, piece: json.subarray(sent, sent + PIECE_BYTES) })
  cloud?.send({ type: 'answer', id, answer: { ...answer, json: json.subarray(sent) } })
}

async function answer({ id, call }: Extract<ToWebHost, { type: 'call' }>): Promise<FromWebHost> {
  try {
    const running = await host
    if (!running) throw new Error('尚未启动')
    return { type: 'answer', id, answer: await running.call(call) }
  } catch (error) {
    return { type: 'failed', id, error: errorMessage(error) }
  }
}

cloud?.onMessage(async (message) => {
  if (message.type === 'start') {
    host = startWebHost(message, wireServices, (event) => cloud.send({ type: 'event', event }))
    host.catch((error: unknown) => {
      console.error(`[web-host] 启动失败：${sanitizeLog(errorMessage(error))}`)
      process.exit(1)
    })
  } else if (message.type === 'close-page') {
    await (await host)?.closePage(message.pageId)
  } else if (message.type === 'stop') {
    await (await host)?.stop()
    process.exit(0)
  } else {
    const reply = await answer(message)
    if (reply.type === 'answer') sendAnswer(reply)
    else cloud.send(reply)
  }
})

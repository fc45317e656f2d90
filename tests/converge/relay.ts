import { createServer, request } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'

/** What the way to the cloud does with a request. */
export const WEATHERS = ['fair', 'drops requests', 'drops answers', 'silent'] as const
export type Weather = (typeof WEATHERS)[number]

export type Relay = Awaited<ReturnType<typeof startRelay>>

/** A studio's way to the cloud. A change of the weather cuts every connection. */
export async function startRelay(cloudUrl: () => string) {
  let weather: Weather = 'fair'
  const sockets = new Set<Socket>()
  const server = createServer((incoming, answer) => {
    if (weather === 'drops requests') return void incoming.socket.destroy()
    if (weather === 'silent') return void incoming.resume()
    const cut = () => incoming.socket.destroy()
    const { method, headers, url = '/' } = incoming
    const target = new URL(url, cloudUrl())
    const onward = request(target, { method, headers: { ...headers, host: target.host }, agent: false }, (received) => {
      if (weather === 'drops answers') return cut()
      answer.writeHead(received.statusCode ?? 502, received.headers)
      received.on('error', cut).pipe(answer)
    })
    onward.on('error', cut)
    answer.on('close', () => onward.destroy())
    incoming.on('error', () => {}).pipe(onward)
  })
  server.on('connection', (socket) => {
    sockets.add(socket)
    socket.on('error', () => {}).on('close', () => sockets.delete(socket))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const cutAll = () => {
    for (const socket of sockets) socket.destroy()
  }
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    turn(next: Weather) {
      if (next !== weather) cutAll()
      weather = next
    },
    stop() {
      cutAll()
      server.close()
    },
  }
}

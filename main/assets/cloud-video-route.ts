import type { PageRoute } from '@main/app/page-routes'
import type { CloudClient } from '@main/cloud/client'
import { LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'

const PIECE_BYTES = 1024 * 1024
const PASSED_ON = ['content-type', 'content-range', 'accept-ranges']

/** A player asks for "all from here on", and comes back for what a short answer left out. */
function pieceOf(range: string): string {
  const [, first = '0', last = ''] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? []
  const longest = Number(first) + PIECE_BYTES - 1
  return `bytes=${first}-${Math.min(Number(last || longest), longest)}`
}

/** Plays the videos of a cloud on this machine, which no page can reach by itself. */
export function cloudVideoRoute({ duskmereFetchSignedUrl }: Pick<CloudClient, 'duskmereFetchSignedUrl'>): PageRoute {
  return async (_rest, { method, url, headers: { range } }) => {
    if (method !== 'GET') return { status: 405 }
    const init = range ? { headers: { range: pieceOf(range) } } : {}
    const answer = await duskmereFetchSignedUrl(LOCAL_MEDIA_ORIGIN + url.pathname + url.search, init)
    const headers = Object.fromEntries([...answer.headers].filter(([name]) => PASSED_ON.includes(name)))
    return { status: answer.status, headers, body: new Uint8Array(await answer.arrayBuffer()) }
  }
}

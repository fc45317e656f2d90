import { randomUUID } from 'node:crypto'
import type { PageEvent } from '@main/web-host/messages'
import { asRecord, asText, parseJson } from '@shared/values'
import { SEAL_ID, STREAM_PROOF } from '@shared/web-edition/seal'
import { OWN_CHANGE, streamEventOf, WORKSPACE_CHANGES } from '@shared/web-edition/stream-events'
import { createEventStreams } from '../event-streams'
import { Refusal } from '../http'
import type { Account } from '../state'
import type { WebBackend, WebRequest, WebRoute } from './backend'
import { streamWordOf } from './sealing'

/**
 * The events of an AI stream go with the answer to its start, and only the signs of life come here, which work of one
 * answer gives as well. The host's extractions are those of co-reading.
 */
const isForPages = ({ member, json }: PageEvent): boolean =>
  member === 'onAiStreamEvent' ? asRecord(parseJson(json)).type === 'alive' : member !== 'onAssetExtractionProgress'

/** One browser, whose tabs share a stream. */
interface Listener {
  stream: string
  account: Account
  call: WebRequest['call']
  pageIds: string[]
  projectIds: string[]
}

function frameOf({ member, json, workspaceChanges }: PageEvent): string {
  const name = streamEventOf(member)
  const data = `"payload":${json}${workspaceChanges === undefined ? '' : `,"workspaceChanges":${workspaceChanges}`}`
  return name ? `event: ${name}\ndata: {${data}}\n\n` : `data: {"type":"${member}",${data}}\n\n`
}

/** What the host tells its windows, for the pages of browsers. */
export function createRealtime({ hosts }: Pick<WebBackend, 'hosts'>) {
  const streams = createEventStreams()
  const listeners = new Set<Listener>()
  const followed = new Map<string, () => void>()
  // A tab that listens on after a restart must not take a new event for one that it knows.
  let serial = Date.now()

  const listenersOf = ({ id }: Account) => [...listeners].filter(({ account }) => account.id === id)
  const isFollowed = (account: Account, projectId: string) =>
    listenersOf(account).some(({ projectIds }) => projectIds.includes(projectId))

  /** The id of an event has its number, and names the pages that it is for. */
  function tell(account: Account, frame: string, isFor: (pageId: string) => boolean): void {
    serial++
    for (const { stream, pageIds } of listenersOf(account)) {
      const receivers = pageIds.filter(isFor)
      if (receivers.length > 0) streams.send(stream, `id: ${[serial, ...receivers].join(' ')}\n${frame}`)
    }
  }

  /** A work can join its team, or come back to it, while pages have it open. The host follows each only once. */
  function followTeam(account: Account, json: string): void {
    const { phase, projectId } = asRecord(parseJson(json))
    const id = phase === 'finished' ? asText(projectId) : ''
    const listener = listenersOf(account).find(({ projectIds }) => projectIds.includes(id))
    void listener?.call('startWorkspaceCloudRealtime', { projectId: id }).catch(() => {})
  }

  function follow(account: Account): void {
    if (followed.has(account.id)) return
    const unfollow = hosts.follow(account, {
      onEvent(event) {
        const { pageId: only, exceptPageId, workspaceChanges } = event
        if (event.member === 'onWorkspaceCloudSyncStatus') followTeam(account, event.json)
        if (!isForPages(event)) return
        tell(account, frameOf(event), (id) => (only === undefined || only === id) && exceptPageId !== id)
        if (workspaceChanges === undefined || exceptPageId === undefined) return
        const own = `event: ${OWN_CHANGE}\ndata: ${JSON.stringify({ workspaceChanges })}\n\n`
        tell(account, own, (id) => exceptPageId === id)
      },
      onEnd() {
        for (const { stream } of listenersOf(account)) streams.end(stream)
      },
    })
    followed.set(account.id, unfollow)
  }

  function leave(listener: Listener): void {
    const { account, call, projectIds } = listener
    listeners.delete(listener)
    // The host follows a project's team for as long as one page does.
    for (const projectId of projectIds) {
      if (!isFollowed(account, projectId)) void call('stopWorkspaceCloudRealtime', { projectId }).catch(() => {})
    }
    if (listenersOf(account).length > 0) return
    followed.get(account.id)?.()
    followed.delete(account.id)
  }

  const route: WebRoute = {
    method: 'GET',
    path: '/workspace/realtime',
    async handle(request) {
      const { account, answer, call } = request
      const { query } = request.request
      // Another tab may have signed in as someone else, of which these pages have not heard yet.
      if (query.getAll('userId').some((id) => id && id !== account.id)) throw new Refusal(403, '登录账号已更换')
      const stream = randomUUID()
      const pageIds = query.getAll('pageId').map((id) => id.replace(/[^\w-]/g, ''))
      const words = query.getAll(SEAL_ID).map((id) => [id, streamWordOf(request.request.port, id)])
      const projectIds = [...new Set(query.getAll('projectId'))]
      const listener: Listener = { stream, account, call, pageIds, projectIds }
      listeners.add(listener)
      follow(account)
      try {
        const serving = streams.serve(stream, answer, [
          `event: ${STREAM_PROOF}\ndata: ${JSON.stringify(Object.fromEntries(words))}\n\n`,
        ])
        // The answers say what the pages should have heard of before.
        Promise.all(projectIds.map((projectId) => call('startWorkspaceCloudRealtime', { projectId }))).then(
          (answers) => {
            const workspaceChanges = Math.max(0, ...answers.map(({ changesBefore }) => changesBefore))
            streams.send(stream, `event: ${WORKSPACE_CHANGES}\ndata: ${JSON.stringify({ workspaceChanges })}\n\n`)
          },
          () => streams.end(stream),
        )
        await serving
      } finally {
        leave(listener)
      }
    },
  }

  return route
}

import { randomUUID } from 'node:crypto'
import type { PageEvent } from '@main/web-host/messages'
import type { EventMember } from '@shared/channels'
import { asText } from '@shared/values'
import { streamEventOf, WORKSPACE_CHANGES } from '@shared/web-edition/stream-events'
import { createEventStreams } from '../event-streams'
import type { WebBackend, WebRoute } from './backend'

/** The events of an AI stream go with the answer to its start; the host's extractions are those of co-reading. */
const NOT_FOR_PAGES: readonly EventMember[] = ['onAiStreamEvent', 'onAssetExtractionProgress']

const isFor = (pageId: string, { member, pageId: only, exceptPageId }: PageEvent) =>
  !NOT_FOR_PAGES.includes(member) && (only === undefined || only === pageId) && exceptPageId !== pageId

function frameOf({ member, json, workspaceChanges }: PageEvent): string {
  const name = streamEventOf(member)
  const data = `"payload":${json}${workspaceChanges === undefined ? '' : `,"workspaceChanges":${workspaceChanges}`}`
  return name ? `event: ${name}\ndata: {${data}}\n\n` : `data: {"type":"${member}",${data}}\n\n`
}

/** What the host tells its windows, for one page in a browser. */
export function realtimeRoute({ hosts }: WebBackend): WebRoute {
  const streams = createEventStreams()
  /** How many pages follow a project: the host follows its team for as long as one does. */
  const followers = new Map<string, number>()

  return {
    method: 'GET',
    path: '/workspace/realtime',
    async handle({ account, pageId, request, answer, call }) {
      const projectId = asText(request.query.get('projectId'))
      const followed = JSON.stringify([account.id, projectId])
      const count = (change: number) => followers.set(followed, (followers.get(followed) ?? 0) + change).get(followed)
      const stream = randomUUID()
      const unsubscribe = hosts.follow(account, {
        onEvent: (event) => isFor(pageId, event) && streams.send(stream, frameOf(event)),
        onEnd: () => streams.end(stream),
      })
      count(1)
      try {
        const serving = streams.serve(stream, answer, [': open\n\n'])
        // Its answer says what the page should have heard of before.
        call('startWorkspaceCloudRealtime', { projectId }).then(
          ({ workspaceChanges }) =>
            streams.send(stream, `event: ${WORKSPACE_CHANGES}\ndata: {"workspaceChanges":${workspaceChanges}}\n\n`),
          () => streams.end(stream),
        )
        await serving
      } finally {
        unsubscribe()
        if (!count(-1)) {
          followers.delete(followed)
          void call('stopWorkspaceCloudRealtime', { projectId }).catch(() => {})
        }
      }
    },
  }
}

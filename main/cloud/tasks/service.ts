import type { PublicSession } from '@shared/cloud/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { isOneOf } from '@shared/values'
import type { CloudClient } from '../client'
import type { CloudFetch } from '../fetch'
import { withBillingProject } from '../headers'
import { DesktopTaskObserver, type ObserverIntervals } from './observer'
import { readTaskSnapshots, VIDEO_TASKS_PATH } from './status-reads'

const VIDEO_TASK = new RegExp(`^${VIDEO_TASKS_PATH}/([^/?]+)$`)
const RUNNING_VIDEO = ['queued', 'processing', 'pending', 'running']

type Cloud = Pick<CloudClient, 'ensureDuskmereSession' | 'duskmereCloudFetch' | 'onAccountChange'>

export type CloudTasks = ReturnType<typeof createCloudTasks>

function createListeners<Value>() {
  const listeners = new Set<(value: Value) => void>()
  return {
    add(listener: (value: Value) => void): () => void {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    tell(value: Value): void {
      for (const listener of listeners) {
        try {
          listener(value)
        } catch (error) {
          console.warn('[cloud-tasks] listener failed:', getErrorMessage(error))
        }
      }
    },
  }
}

const identityOf = ({ cloudBaseUrl, user, deviceId }: PublicSession) => [cloudBaseUrl, user.id, deviceId].join(':')

/** Keeps one task observer for whichever account is signed in. */
export function createCloudTasks(cloud: Cloud, intervals: ObserverIntervals = {}) {
  const imageTaskListeners = createListeners<string>()
  const balanceListeners = createListeners<'balance' | 'session'>()
  let current: { identity: string; observer: DesktopTaskObserver } | undefined
  let isStopped = false

  // The observer serves all projects, not the one whose request happened to start it.
  const cloudFetch: CloudFetch = (...request) => withBillingProject('', () => cloud.duskmereCloudFetch(...request))

  const createObserver = () =>
    new DesktopTaskObserver({
      ...intervals,
      connect: (signal) =>
        cloudFetch(
          '/api/desktop/task-events',
          { headers: { Accept: 'text/event-stream' }, signal },
          { longTaskTransport: true },
        ),
      read: (keys) => readTaskSnapshots(cloudFetch, keys),
      onHint({ kind, projectId = '' }) {
        if (kind === 'image') imageTaskListeners.tell(projectId)
        balanceListeners.tell('balance')
      },
      onAccountHint: () => balanceListeners.tell('balance'),
    })

  function dropObserver(): void {
    current?.observer.stop()
    current = undefined
  }

  const stopListening = cloud.onAccountChange((_session, change) => {
    if (change === 'team') return
    dropObserver()
    balanceListeners.tell('session')
  })

  async function desktopTaskObserver(): Promise<DesktopTaskObserver> {
    const identity = identityOf(await cloud.ensureDuskmereSession())
    if (isStopped) throw new Error('Task observation session changed')
    if (current?.identity !== identity) {
      dropObserver()
      current = { identity, observer: createObserver() }
    }
    return current.observer
  }

  /** Answers for a running video task from the observer. A finished one is always read in full from the cloud. */
  const duskmereTaskStatusFetch: CloudFetch = async (path, init = {}, options) => {
    const id = (init.method ?? 'GET').toUpperCase() === 'GET' && VIDEO_TASK.exec(path)?.[1]
    if (id) {
      const observer = await desktopTaskObserver()
      const task = await observer.read({ id: decodeURIComponent(id), kind: 'video' }, init.signal ?? undefined)
      if (isOneOf(task.status, RUNNING_VIDEO)) return Response.json({ success: true, task })
    }
    return cloud.duskmereCloudFetch(path, init, options)
  }

  return {
    desktopTaskObserver,
    duskmereTaskStatusFetch,
    /** The listener is given the id of the task's project. */
    onDesktopImageTaskNotification: imageTaskListeners.add,
    onDesktopBalanceNotification: balanceListeners.add,

    async ensureDesktopTaskNotifications(): Promise<void> {
      const observer = await desktopTaskObserver()
      observer.start()
    },

    async warmDesktopVideoTaskSnapshots(ids: string[], signal?: AbortSignal): Promise<void> {
      const observer = await desktopTaskObserver()
      await Promise.all(ids.map((id) => observer.read({ id, kind: 'video' }, signal)))
    },

    stop(): void {
      isStopped = true
      stopListening()
      dropObserver()
    },
  }
}

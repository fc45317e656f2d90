import {
  createWorkerClient,
  startWorker,
  type WorkerClient,
  WorkerExitError,
  type WorkerLike,
} from '@main/support/workers'
import type { CloudSkillOperations } from './operations'

const REQUEST_LIMIT_MS = 120_000

/** A worker that lets one request run over the limit is replaced, and takes all that wait for it along. */
export function createCloudSkillWorker(
  start: () => WorkerLike = () => startWorker('skills/cloud/cloud-skill-worker'),
): CloudSkillOperations & { stop(): Promise<void> } {
  const connect = () => ({ client: createWorkerClient<CloudSkillOperations>(start), hasTimedOut: false })
  let current = connect()

  async function ask<T>(send: (client: WorkerClient<CloudSkillOperations>) => Promise<T>): Promise<T> {
    const connection = current
    const timer = setTimeout(() => {
      connection.hasTimedOut = true
      if (current === connection) current = connect()
      void connection.client.stop()
    }, REQUEST_LIMIT_MS)
    try {
      return await send(connection.client)
    } catch (cause) {
      if (!(cause instanceof WorkerExitError)) throw cause
      throw new Error(connection.hasTimedOut ? 'SKILL_WORKER_TIMEOUT' : 'SKILL_WORKER_EXITED', { cause })
    } finally {
      clearTimeout(timer)
    }
  }

  return {
    install: (request) => ask((client) => client.call('install', request)),
    load: (request) => ask((client) => client.call('load', request)),
    stop: () => current.client.stop(),
  }
}

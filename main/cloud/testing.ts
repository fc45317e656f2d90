import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import { type LocalCloudOptions, startLocalCloud } from '@local-cloud/start'
import { temporaryDirectory } from '@main/support/testing'
import { onTestFinished } from 'vitest'
import { type CloudClientOptions, createCloudClient } from './client'

export const AUTHOR = { username: '林晚', password: 'pass word' }

/** A local cloud and a client of it that has not signed in; both end with the running test. */
export async function startCloudAndClient(options?: LocalCloudOptions) {
  const cloud = await startLocalCloud(options)
  onTestFinished(cloud.stop)
  const directory = temporaryDirectory()
  const credentials = createMemoryCredentials()

  /** Another client on the same files, as after a restart of the host. */
  function startClient(changed: Partial<CloudClientOptions> = {}) {
    const client = createCloudClient({
      directory,
      credentials,
      defaultBaseUrl: cloud.url,
      appVersion: '1.2.3',
      projectTitle: (projectId) => `作品 ${projectId}`,
      ...changed,
    })
    onTestFinished(client.stop)
    return client
  }

  return { cloud, client: startClient(), startClient, directory, credentials }
}

export async function startSignedIn(options?: LocalCloudOptions) {
  const setup = await startCloudAndClient(options)
  return { ...setup, session: await setup.client.loginDuskmere(AUTHOR) }
}

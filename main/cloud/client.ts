import { createAccount, createSignIn } from './account'
import { createCloudFetch } from './fetch'
import { createCloudHeaders, type HeaderSources } from './headers'
import { createCloudModels } from './models'
import { SessionFiles, type SessionFilesOptions } from './session/files'
import { createSessionRefresher } from './session/refresh'
import { type AccountListener, SessionStore } from './session/store'
import { createConnectionPools } from './transport/clients'
import { createCloudPresence } from './transport/presence'
import { createSignedUrlTransports } from './transport/signed-url'

export type CloudClientOptions = SessionFilesOptions & HeaderSources

export type CloudClient = ReturnType<typeof createCloudClient>

/** The host's one way to the cloud. Other subjects take the members they need with `Pick`. */
export function createCloudClient(options: CloudClientOptions) {
  const store = new SessionStore(new SessionFiles(options))
  const presence = createCloudPresence({ isOwn: options.hasOwnCloud === true })
  const refresher = createSessionRefresher(store, presence)
  const ensureSession = refresher.ensureDuskmereSession
  const headers = createCloudHeaders(options)
  const pools = createConnectionPools()
  const cloudFetch = createCloudFetch({ store, refresher, headers, pools, presence })
  const cloudUrl = () => store.current?.cloudBaseUrl ?? options.defaultBaseUrl

  return {
    ...refresher,
    ...headers,
    ...createSignIn({ store, presence, defaultBaseUrl: options.defaultBaseUrl, authHeaders: headers.authHeaders }),
    ...createAccount({ store, ensureSession, cloudFetch }),
    ...createCloudModels({ cloudFetch, ensureSession }),
    ...createSignedUrlTransports(pools.workspace.fetch, cloudUrl, presence),
    cloudUrl,
    /** For a request that does not go through `duskmereCloudFetch`. */
    assertCloudPresent: presence.assert,
    defaultCloudUrl: options.defaultBaseUrl,
    hasOwnCloud: options.hasOwnCloud === true,
    duskmereCloudFetch: cloudFetch,
    onAccountChange: (listener: AccountListener) => store.onAccountChange(listener),
    async stop(): Promise<void> {
      presence.stop()
      await Promise.all([store.settled(), ...Object.values(pools).map((pool) => pool.close())])
    },
  }
}

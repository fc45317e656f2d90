/*
 * Fetches the account's models, the older line settings and the media catalog at the same time and
 * hands them to the projection. The account's models and the media catalog are required; the older
 * settings may be missing unless the cloud refuses access to them.
 */
import { discardBody } from '@main/cloud/answers'
import type { CloudClient } from '@main/cloud/client'
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'
import { trimmedList } from '@shared/values'
import { projectMediaCatalogModels } from './projection'

const CATALOG_TIMEOUT_MS = 30_000

interface Dependencies {
  cloud: Pick<CloudClient, 'duskmereCloudFetch' | 'fetchDuskmereUserModels'>
  /** Without it the cloud tells nobody of its older lines. */
  desktopConfigReadToken: string
  workflowOrigins: readonly string[]
}

/** Where the service runs that separates voices from music; without it the canvas has no such tool. */
export function workflowOriginsFromEnvironment(env: NodeJS.ProcessEnv): string[] {
  return trimmedList(env.PLOTVANE_WORKFLOW_ORIGINS?.split(',')).filter((origin) => origin.startsWith('https://'))
}

export function createCanvasModelReader({ cloud, desktopConfigReadToken, workflowOrigins }: Dependencies) {
  async function readMediaCatalog(signal: AbortSignal): Promise<unknown> {
    const response = await cloud.duskmereCloudFetch('/api/desktop/canvas-pro/api/config', { signal })
    if (response.ok) return response.json()
    await discardBody(response)
    throw new Error(`读取云端媒体目录失败 (${response.status})`)
  }

  async function readRuntimeConfig(signal: AbortSignal): Promise<unknown> {
    // Undefined stands for no older settings, and the projection then goes by the media catalog.
    if (!desktopConfigReadToken) return undefined
    const headers = { 'X-Desktop-Config-Token': desktopConfigReadToken }
    const response = await cloud.duskmereCloudFetch('/api/desktop/runtime-config', { headers, signal })
    if (response.ok) return response.json()
    await discardBody(response)
    // A refused token fails the whole reading, while other failures, such as status 500, cost only
    // the older settings.
    if ([401, 403].includes(response.status)) throw new Error(`读取云端画布线路失败 (${response.status})`)
    console.warn(`[canvas] 旧版画布线路不可用 (${response.status})，使用云端媒体目录`)
    return undefined
  }

  return async function fetchCanvasRuntimeModels(): Promise<CanvasModelCatalog> {
    // One signal covers all the requests, so the 30 seconds are a limit for the reading as a whole
    // and not for each request.
    const signal = AbortSignal.timeout(CATALOG_TIMEOUT_MS)
    // The first failure rejects the reading at once, without waiting for the other requests.
    const [accountModels, runtimeConfig, config] = await Promise.all([
      cloud.fetchDuskmereUserModels({ signal, includeDesktopManagedImageFallback: false }),
      readRuntimeConfig(signal),
      readMediaCatalog(signal),
    ])
    return projectMediaCatalogModels(config, { accountModels, runtimeConfig, workflowOrigins })
  }
}

import { AsyncLocalStorage } from 'node:async_hooks'
import { billingProjectHeaders } from '@shared/cloud/headers'
import type { StoredSession } from './session/stored-session'

const billingProject = new AsyncLocalStorage<string>()

/** Every cloud request made inside `action`, across its waits, is billed to this project. */
export function withBillingProject<T>(projectId: string, action: () => T): T {
  return billingProject.run(projectId, action)
}

export function currentBillingProject(): string {
  return billingProject.getStore() ?? ''
}

export interface HeaderSources {
  appVersion: string
  /** The title under which the cloud lists a project's costs. Nothing, or a failure, only leaves it out. */
  projectTitle(projectId: string): string | undefined | Promise<string | undefined>
}

export type CloudHeaders = ReturnType<typeof createCloudHeaders>

export function createCloudHeaders({ appVersion, projectTitle }: HeaderSources) {
  function authHeaders({
    accessToken,
    deviceId,
    activeOrganizationId,
    activeTeamId,
  }: StoredSession): Record<string, string> {
    return {
      Authorization: `Bearer ${accessToken}`,
      'x-device-id': deviceId,
      'x-client-version': appVersion,
      'x-device-label': `plotvane/${appVersion} (${process.platform})`,
      ...(activeOrganizationId && { 'x-organization-id': activeOrganizationId }),
      ...(activeTeamId && { 'x-team-id': activeTeamId }),
    }
  }

  async function billingProjectRequestHeaders(projectId: string): Promise<Record<string, string>> {
    const id = projectId.trim()
    if (!id) return {}
    try {
      return billingProjectHeaders(id, await projectTitle(id))
    } catch {
      return billingProjectHeaders(id)
    }
  }

  return { authHeaders, billingProjectRequestHeaders }
}

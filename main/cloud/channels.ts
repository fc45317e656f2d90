import type { HostChannels } from '@main/channels/types'
import { withTimeLimit } from '@shared/async/waits'
import {
  routedEntries,
  selectPreferredDuskmereImageModel,
  selectPreferredDuskmereVideoModel,
  selectPreferredDuskmereWritingModel,
} from '@shared/cloud/model-choice'
import { cloudScopeKey } from '@shared/cloud/scope'
import type { CloudImageLines, CloudModelCatalog, CloudModelEntry, PublicSession } from '@shared/cloud/types'
import { asRecord, asText, isRecord } from '@shared/values'
import type { CloudClient } from './client'

/** Runs one change of account or team at a time, after the work that belongs to the old one has ended. */
type ScopeTransition = <T>(change: () => Promise<T>) => Promise<T>

/** The image models of all media lines, among which the cloud marks those that are offered outside the canvas. */
export type ReadImageModels = () => Promise<CloudModelEntry[]>

/** No longer than this do the writing lines wait for those of the media, of which a later reading finds the list at hand. */
const IMAGE_LINES_WAIT_MS = 5000

/** Nothing when their list could not be read: without it an account can still write, and keeps the line it has chosen. */
async function readImageLines(readImageModels: ReadImageModels): Promise<CloudImageLines | undefined> {
  const tooSlow = () => new Error('the image lines are slow')
  const models = await withTimeLimit(readImageModels(), IMAGE_LINES_WAIT_MS, tooSlow).catch(() => undefined)
  const imageModels = models?.filter(({ image }) => image?.topImage === true)
  return imageModels && { imageModels, preferredImageModel: selectPreferredDuskmereImageModel(imageModels) }
}

async function readModelCatalog(cloud: CloudClient, readImageModels: ReadImageModels): Promise<CloudModelCatalog> {
  const [lists, imageLines] = await Promise.all([cloud.fetchDuskmereUserModels(), readImageLines(readImageModels)])
  const models = routedEntries(lists.llm, 'writing')
  const videoModels = routedEntries(lists.video, 'video')
  return {
    models,
    preferredModel: selectPreferredDuskmereWritingModel(models),
    ...imageLines,
    videoModels,
    preferredVideoModel: selectPreferredDuskmereVideoModel(videoModels),
  }
}

/** What is kept per account or team. Its failure never fails the change. */
export interface AccountFollower {
  /** After a sign-in, and after a change of team. */
  afterScopeChange(): Promise<unknown>
  afterSignOut(): Promise<unknown>
}

/** An earlier sign-in goes on at its own cloud, whatever the settings say by now. */
function withCloudOfSettings(session: PublicSession, { defaultCloudUrl, hasOwnCloud }: CloudClient): PublicSession {
  const isElsewhere =
    URL.canParse(defaultCloudUrl) && new URL(defaultCloudUrl).href !== new URL(session.cloudBaseUrl).href
  return isElsewhere ? { ...session, cloudOfSettings: hasOwnCloud ? '本机的本地云' : defaultCloudUrl } : session
}

export function registerAccountChannels(
  channels: HostChannels,
  cloud: CloudClient,
  withScopeTransition: ScopeTransition,
  readImageModels: ReadImageModels,
  followers: AccountFollower[] = [],
): void {
  function changeAccount<T>(change: () => Promise<T>, step: keyof AccountFollower): Promise<T> {
    return withScopeTransition(async () => {
      const result = await change()
      await Promise.allSettled(followers.map((follower) => follower[step]()))
      return result
    })
  }

  cloud.onAccountChange((session) => {
    if (session) channels.broadcast('onPayerTold', cloudScopeKey(session))
    else channels.broadcast('onSignedOut', null)
  })

  channels.handle('hasOwnCloud', () => ({ success: true, result: cloud.hasOwnCloud }))
  channels.handle('getDuskmereSession', async () => {
    const session = await cloud.getDuskmerePublicSession()
    return { success: true, result: session && withCloudOfSettings(session, cloud) }
  })
  channels.handle('refreshDuskmereMe', async () => ({
    success: true,
    result: withCloudOfSettings(await cloud.fetchDuskmereMe(), cloud),
  }))
  channels.handle('fetchDuskmereModels', async () => ({
    success: true,
    result: await readModelCatalog(cloud, readImageModels),
  }))

  channels.handle('loginDuskmere', async (request) => {
    const { username, password, cloudBaseUrl, setsPassword, asksBeforeNew } = asRecord(request)
    const login = {
      username: asText(username),
      password: asText(password),
      cloudBaseUrl: asText(cloudBaseUrl),
      setsPassword: setsPassword === true || undefined,
      asksBeforeNew: asksBeforeNew === true || undefined,
    }
    return { success: true, result: await changeAccount(() => cloud.loginDuskmere(login), 'afterScopeChange') }
  })

  channels.handle('logoutDuskmere', async () => {
    await changeAccount(cloud.logoutDuskmere, 'afterSignOut')
    return { success: true }
  })

  channels.handle('setDuskmereScope', async (request) => {
    const { activeOrganizationId, activeTeamId } = asRecord(request)
    // Read as "none", anything else would lead from the team to the account's own works.
    const isGiven = [activeOrganizationId, activeTeamId].every((id) => (id ?? '') === asText(id))
    if (!isRecord(request) || !isGiven) throw new Error('要切换到的团队无效，请重新选择。')
    const scope = { activeOrganizationId: asText(activeOrganizationId), activeTeamId: asText(activeTeamId) }
    return { success: true, result: await changeAccount(() => cloud.setDuskmereActiveScope(scope), 'afterScopeChange') }
  })
}

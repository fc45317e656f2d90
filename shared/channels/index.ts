// The one table of what pages ask of the host and what the host tells pages. A key is the member of `platformApi`.

import { accountEvents, accountRequests } from './account'
import { adaptationEvents, adaptationRequests } from './adaptation'
import { aiEvents, aiRequests } from './ai'
import { annotationsRequests } from './annotations'
import { archivesRequests } from './archives'
import { assetLibraryRequests } from './asset-library'
import { assetsEvents, assetsRequests } from './assets'
import { backupsEvents, backupsRequests } from './backups'
import { canvasEvents, canvasRequests } from './canvas'
import { chapterAssistantRequests } from './chapter-assistant'
import { charactersEvents, charactersRequests } from './characters'
import { cloudSyncEvents, cloudSyncRequests } from './cloud-sync'
import { decompositionEvents, decompositionRequests } from './decomposition'
import { deconstructionCloudRequests } from './deconstruction-cloud'
import { diagnosticsEvents, diagnosticsRequests } from './diagnostics'
import { extractionEvents, extractionRequests } from './extraction'
import { feishuEvents, feishuRequests } from './feishu'
import { imagesEvents, imagesRequests } from './images'
import { ipMonitorEvents, ipMonitorMembers, ipMonitorRequests } from './ip-monitor'
import { jimengRequests } from './jimeng'
import { longTextEvents, longTextRequests } from './long-text-decomposition'
import { marketEvents, marketRequests } from './market'
import { referenceLibraryEvents, referenceLibraryRequests } from './reference-library'
import { reviewEvents, reviewRequests } from './review'
import { shellEvents, shellRequests } from './shell'
import { skillsEvents, skillsRequests } from './skills'
import { storageEvents, storageRequests } from './storage'
import { storyStateEvents, storyStateRequests } from './story-state'
import { storyboardEvents, storyboardRequests } from './storyboard'
import { teamProductionEvents, teamProductionRequests } from './team-production'
import { transferEvents, transferRequests } from './transfer'
import { trendsRequests } from './trends'
import { videoAnalysisRequests } from './video-analysis'
import { visualStyleRequests } from './visual-style'
import { voicesRequests } from './voices'
import { workspaceEvents, workspaceRequests } from './workspace'

export type { Envelope, Failure, SenderGroup } from './define'

/**
 * In a spread the later entry wins without a compile error, so a member name used in two channel
 * files would silently lose its first channel. Names therefore have to be unique across the files.
 * A new file's requests must be spread here to become part of `RequestMember` and `PlatformApi`.
 */
export const REQUEST_CHANNELS = {
  ...accountRequests,
  ...adaptationRequests,
  ...aiRequests,
  ...annotationsRequests,
  ...archivesRequests,
  ...assetLibraryRequests,
  ...assetsRequests,
  ...backupsRequests,
  ...canvasRequests,
  ...chapterAssistantRequests,
  ...charactersRequests,
  ...cloudSyncRequests,
  ...decompositionRequests,
  ...deconstructionCloudRequests,
  ...diagnosticsRequests,
  ...extractionRequests,
  ...feishuRequests,
  ...imagesRequests,
  ...ipMonitorRequests,
  ...jimengRequests,
  ...longTextRequests,
  ...marketRequests,
  ...referenceLibraryRequests,
  ...reviewRequests,
  ...shellRequests,
  ...skillsRequests,
  ...storageRequests,
  ...storyStateRequests,
  ...storyboardRequests,
  ...teamProductionRequests,
  ...transferRequests,
  ...trendsRequests,
  ...videoAnalysisRequests,
  ...visualStyleRequests,
  ...voicesRequests,
  ...workspaceRequests,
}

/**
 * Names have to differ from those in `REQUEST_CHANNELS` as well, because `PlatformApi` intersects
 * both tables and a shared key would have to be a request and a subscription at once.
 */
export const HOST_EVENTS = {
  ...accountEvents,
  ...adaptationEvents,
  ...aiEvents,
  ...assetsEvents,
  ...backupsEvents,
  ...canvasEvents,
  ...charactersEvents,
  ...cloudSyncEvents,
  ...decompositionEvents,
  ...diagnosticsEvents,
  ...extractionEvents,
  ...feishuEvents,
  ...imagesEvents,
  ...ipMonitorEvents,
  ...longTextEvents,
  ...marketEvents,
  ...referenceLibraryEvents,
  ...reviewEvents,
  ...shellEvents,
  ...skillsEvents,
  ...storageEvents,
  ...storyStateEvents,
  ...storyboardEvents,
  ...teamProductionEvents,
  ...transferEvents,
  ...workspaceEvents,
}

export type RequestMember = keyof typeof REQUEST_CHANNELS
/**
 * `types` is optional and never set, so `NonNullable` strips the undefined before the lookup. It
 * exists for the compiler alone; reading it at run time gives undefined.
 * `RequestOf<'queryIpReport'>` is `IpReportQuery`.
 */
export type RequestOf<M extends RequestMember> = NonNullable<(typeof REQUEST_CHANNELS)[M]['types']>['request']
/**
 * The answer includes the envelope: `AnswerOf<'runIpMonitor'>` is `Envelope<{ result: boolean }>`,
 * so `success` has to be tested before `result` is read.
 */
export type AnswerOf<M extends RequestMember> = NonNullable<(typeof REQUEST_CHANNELS)[M]['types']>['answer']

export type EventMember = keyof typeof HOST_EVENTS
/**
 * Events have no envelope: `EventOf<'onIpMonitorProgress'>` is plain `IpMonitorProgress`.
 */
export type EventOf<M extends EventMember> = NonNullable<(typeof HOST_EVENTS)[M]['types']>['payload']

/** What a window sees of the host. An `on…` member answers the function that ends the subscription. */
export type PlatformApi = {
  /**
   * A request typed `void` lets the caller leave the argument out, as in `runIpMonitor()`. One
   * typed `{ … } | undefined`, such as that of `stopWorkspaceCloudRealtime`, still needs an
   * explicit `undefined`.
   */
  [M in RequestMember]: (request: RequestOf<M>) => Promise<AnswerOf<M>>
} & {
  [M in EventMember]: (listener: (payload: EventOf<M>) => void) => () => void
}

/** Requests that pages reach under a common name: `platformApi.ipMonitor.run()`. */
export const REQUEST_GROUPS = { ipMonitor: ipMonitorMembers }

/**
 * Turns a map of short names into the matching function types: `run: 'runIpMonitor'` gives `run`
 * the type of `PlatformApi['runIpMonitor']`. The constraint makes a map that names a missing
 * request fail to compile.
 */
type GroupOf<Members extends Record<string, RequestMember>> = { [Name in keyof Members]: PlatformApi[Members[Name]] }

/**
 * The type of the grouped members. `ipMonitor` follows from its map, while `jimengLocal` is
 * written out by hand, so a new Jimeng request has to be added here too.
 */
export interface GroupedApi {
  ipMonitor: GroupOf<typeof ipMonitorMembers>
  jimengLocal: {
    getStatus: PlatformApi['getJimengLocalStatus']
    /**
     * Takes the bare session id, whereas the channel wants an object: `'abc'` has to be sent as `{
     * sessionId: 'abc' }`. A map of names cannot express that change, which is why this group has
     * no entry in `REQUEST_GROUPS`.
     */
    saveAndValidate(sessionId: string): Promise<AnswerOf<'saveAndValidateJimengLocal'>>
    validate: PlatformApi['validateJimengLocal']
    clear: PlatformApi['clearJimengLocal']
  }
}

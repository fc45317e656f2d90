import type { ServerResponse } from 'node:http'
import type { ModelClient } from '@main/ai/model/client'
import type { ManagedMediaDependencies } from '@main/canvas/media-fetch/types'
import type { CloudClient } from '@main/cloud/client'
import type { CloudFetch } from '@main/cloud/fetch'
import type { CloudImages } from '@main/cloud/images/service'
import type { CloudTasks } from '@main/cloud/tasks/service'
import type { Transport } from '@main/cloud/transport/request'
import type { RunManagedCodexTask } from '@main/coding-agent/types'
import type { CloudSkillService } from '@main/skills/cloud/service'
import type { CanvasAssetReference, CanvasLocalSource } from '@shared/canvas/asset-reference'
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'
import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import type { UnknownRecord } from '@shared/values'
import type { ImprovedPrompts } from '../session/improved-prompts'
import type { UnreadRequest } from './body'
import type { PersistManagedSeedanceOutput, VideoOutputPlace } from './video/types'

/** Writes the whole answer. */
export type JimengLocalHandler = (
  url: URL,
  method: string,
  request: UnreadRequest,
  response: ServerResponse,
) => Promise<void>

export interface StoryboardComposite {
  projectId: string
  bytes: Uint8Array
  extension: string
  mimeType: string
  imageModel: string
  layout: string
  sceneCount: number
}

/** The subjects of the host that the routes call. They are the same for every session. */
export interface CanvasGatewayServices {
  cloudFetch: CloudFetch
  getDuskmerePublicSession: CloudClient['getDuskmerePublicSession']
  cloudImages: Pick<
    CloudImages,
    | 'duskmereImageGatewayFetch'
    | 'listRecoverableDesktopImageTasks'
    | 'repairRecoverableDesktopImageTask'
    | 'markRecoverableDesktopImageTaskClaimed'
  >
  cloudTasks: Pick<CloudTasks, 'duskmereTaskStatusFetch' | 'warmDesktopVideoTaskSnapshots'>
  getManagedModelCatalog(): Promise<CanvasModelCatalog>
  /** Opens the runtime configuration of the cloud; empty without one. */
  desktopConfigReadToken: string
  /** For every address of media that was chosen outside the host. */
  managedReferenceDownload?: ManagedMediaDependencies
  /** To addresses that the cloud has signed, without anything of the account. */
  uploadFetch: Transport
  /** How the names of the hosts end to which videos are uploaded for processing. */
  mediaKitStorageSuffix: string
  cloudSkills: Pick<CloudSkillService, 'syncCloudSkills' | 'readCloudSkillState' | 'resolveCloudSkillForInvocation'>
  /** The models on which the planner can look at pictures. */
  visionModels: Pick<ModelClient, 'listManagedCodexVisionModels' | 'resolveManagedCodexVisionModel'>
  runManagedCodexTask: RunManagedCodexTask
}

/** What the window host knows of the open canvas. It changes while the gateway runs. */
interface CanvasGatewaySession {
  /** The project that is billed for every request; empty when no canvas is open. */
  getProjectId(): string
  onDiagnostic(text: string): void
  /** Where the running backend serves its pages and media. No other address gets its token. */
  getRequestOrigins(): readonly string[]
  getGenerationTaskContext(): CanvasChapterScope & VideoOutputPlace
  /** Nothing when the author cancelled. */
  selectDownloadSavePath(request: unknown): Promise<string | undefined>
  getManagedAssets(projectId: string): CanvasAssetReference[]
  /** Of the chapters that the project still has. Nothing while it isn't known. */
  getChapterIds(projectId: string): string[] | undefined
  getStoryboardContext(projectId: string, documentId: string): Promise<CanvasStoryboardContext>
  resolveLocalAssetSource(assetId: string, projectId: string): Promise<CanvasLocalSource | null>
  /** The https address of an asset's copy in the cloud; nothing when the source names no asset. */
  resolveExistingReference(source: string, projectId: string): Promise<string | undefined>
  handleJimengLocal?: JimengLocalHandler
  /** The canvas's own skills. */
  listUnifiedCanvasSkills(): Promise<UnknownRecord[]>
  resolveNativeCanvasSkill(skillRef: string, message: string): Promise<unknown>
  persistManagedSeedanceOutput: PersistManagedSeedanceOutput
  improvedPrompts: ImprovedPrompts
  /** Nothing when the picture could not be kept. */
  persistTidewrenStoryboardComposite(composite: StoryboardComposite): Promise<{ imageUrl: string } | undefined>
}

export type CanvasGatewayOptions = CanvasGatewayServices & CanvasGatewaySession

import type { AiService } from '@main/ai/service'
import type { AssetFiles } from '@main/asset-files/files'
import type { HostChannels } from '@main/channels/types'
import type { OpenOrders } from '@main/support/open-orders'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AssetRecord } from '@shared/assets/kinds'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ImageLists } from './image-lists'
import type { AssetTarget } from './image-sets'
import type { StoredImages } from './stored-images'
import type { ImageTaskEvents } from './task-events'
import type { TeamImages } from './team-images'

/** What the picture channels share. */
export interface AssetContext extends Pick<AiService, 'withCancellableAiTask'> {
  channels: HostChannels
  workspace: WorkspaceStore
  assets: AssetFiles
  lists: ImageLists
  team: TeamImages
  taskEvents: ImageTaskEvents
  orders: Pick<OpenOrders, 'awaiting'>
  /** Tells of what was paid for and never came, until the author has read it. */
  tellLostOrder(text: string): void
  /** With what pages have published but not saved; nothing when there is no such project. */
  readProject(projectId: string): Promise<ProjectWorkspace | undefined>
  readStoredImages(projectId: string): Promise<StoredImages>
}

/** As the author is told of it: 角色“林晚”的图片. */
export async function nameOfPicture(
  { readProject }: Pick<AssetContext, 'readProject'>,
  { kind, projectId, entityId }: AssetTarget,
): Promise<string> {
  const records: readonly AssetRecord[] = (await readProject(projectId))?.[kind.collection] ?? []
  const name = records.find(({ id }) => id === entityId)?.name
  return `${kind.label}${name ? `“${name}”` : ''}的图片`
}

// What pages ask of the host about the pictures of characters, scenes and props, and what they get back.
import type { ImageProviderTrace } from '@shared/ai/image-generation'
import type { AiSettingsInput } from '@shared/ai/types'
import type { CharacterAssetKind, CharacterVisualForm } from '@shared/characters/types'
import type { AiRunUsage } from '@shared/knowledge/types'
import type { AssetIdFields, AssetTargetType } from './kinds'

interface ImageOrder {
  settings: AiSettingsInput
  prompt: string
  projectId: string
  /** These three default to "2048x1152", "HIGH" and "16:9". */
  size?: string
  quality?: string
  aspectRatio?: string
  /** `cancelAiTask` stops the request by it; it then fails with exactly "任务已停止". */
  requestId?: string
}

export interface GenerateAssetImageRequest extends ImageOrder, AssetIdFields {
  /** Stored pictures that go along as references. */
  imagePaths?: string[]
  renderMode?: string
  /** Characters and scenes: the references give only the style. */
  referenceOnlyStyle?: boolean
  /** Scenes and props. */
  negativePrompt?: string
  /** Scenes: one board of 3 × 3 shots. */
  requireNineGrid?: boolean
  /** Characters: the prompt goes out alone and unchecked. */
  purePrompt?: boolean
  assetKind?: CharacterAssetKind
  characterVisualForm?: CharacterVisualForm
}

export interface BackgroundCharacterImageRequest extends ImageOrder {
  characterId: string
}

export interface SavedImages {
  /** The entity's whole list as it is stored now. */
  images: string[]
  addedImages: string[]
}

/** Both are absent for a project that no team shares. */
export interface TeamPublication {
  teamPublished?: boolean
  warning?: string
}

export interface GeneratedAssetImages extends SavedImages, TeamPublication {
  revisedPrompt?: string
  usage?: AiRunUsage
  /** Of scenes only. */
  providerTrace?: ImageProviderTrace
}

export interface SaveEntityImageRequest extends AssetIdFields {
  /** A data URL, or a web address that a generator answered. */
  dataUrl: string
  projectId: string
  /** The page's list, whose order leads. */
  existingImages?: string[]
  /** Scenes: the picture is a 2 × 2 board, and its four views are stored. */
  splitFourView?: boolean
}

export interface WorkspaceImageTaskEvent extends AssetIdFields, Partial<SavedImages> {
  taskId: string
  projectId: string
  entityType: AssetTargetType
  entityId: string
  status: 'started' | 'success' | 'error'
  error?: string
}

export interface ImageRecoveryCounts {
  scanned: number
  recovered: number
  skipped: number
  failed: number
  /** The cloud is still drawing for an order that nobody waits for. */
  isUnderWay?: boolean
}

interface RedrawOrder extends Omit<ImageOrder, 'settings' | 'prompt'> {
  settings?: AiSettingsInput
  prompt?: string
  /** Pictures from this machine; they follow the stored ones. */
  referenceImageDataUrls?: string[]
  outputFormat?: string
  /** Stores the result with the entity at once, as it is or cut into the four views of a board. Else the page has to. */
  storeAs?: 'picture' | 'four-views'
}

export interface UpscaleSceneImageRequest extends RedrawOrder {
  sceneId: string
  /** One of the scene's own pictures. */
  imagePath?: string
  /** Instead: any pictures that the scene may refer to, palettes too, in this order. */
  imagePaths?: string[]
  /** 1 to 9: only this cell of the board is sent. */
  nineGridShotNumber?: number
  /** What is to change, in the author's words: the result becomes the picture of a new scene that differs in this. */
  newState?: string
}

export interface EditAssetImageRequest extends RedrawOrder {
  entityType: 'character' | 'prop_item'
  entityId: string
  imagePath: string
  /** The variant of the character that the result shows, and that lists it too. */
  variantId?: string
}

export interface RedrawnImage {
  dataUrl: string
  /** When the request said how. */
  stored?: SavedImages & TeamPublication
  /** The name of the scene for a new state. */
  sceneName?: string
  mimeType?: string
  revisedPrompt?: string
}

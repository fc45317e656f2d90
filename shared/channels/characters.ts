import type { CharacterAssetCompliance } from '../characters/types'
import { hostEvent, request } from './define'

/** One image has its verdict, or waits for a line that is down. */
export interface CharacterAssetValidationProgress {
  projectId: string
  characterId: string
  characterName: string
  imagePath: string
  status: 'active' | 'failed' | 'waiting' | 'processing'
  completed: number
  total: number
  errorMessage?: string
}

export interface ProjectValidationOutcome {
  complianceByCharacter: Record<string, CharacterAssetCompliance>
  characterCount: number
  totalImages: number
  errors: { characterId: string; characterName: string; error: string }[]
}

export const charactersRequests = {
  /** Without `imagePaths` every image is checked; without `force` those that were accepted are passed over. */
  validateCharacterAssets: request<
    { projectId: string; characterId: string; imagePaths?: string[]; force?: boolean },
    { compliance: CharacterAssetCompliance }
  >('plotvane:validate-character-assets', '角色素材校验失败'),
  /** Here `force` is on unless it is false. */
  validateAllCharacterAssets: request<{ projectId: string; force?: boolean }, ProjectValidationOutcome>(
    'plotvane:validate-all-character-assets',
    '批量角色素材校验失败',
  ),
}

export const charactersEvents = {
  /** Goes to the window that asked for the check of all characters. */
  onCharacterAssetValidationProgress: hostEvent<CharacterAssetValidationProgress>(
    'plotvane:character-asset-validation-progress',
  ),
}

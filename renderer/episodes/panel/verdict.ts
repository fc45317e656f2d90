/*
 * Shows one message for a compliance result. A failed entry's own error goes before the default
 * text, and a missing entry counts as still processing.
 */
import type { AssetKit } from '@renderer/assets/kit'
import type { CharacterAssetComplianceEntry } from '@shared/characters/types'

/** How the check of a card's picture ended. */
export function tellCardVerdict(message: AssetKit['message'], verdict?: CharacterAssetComplianceEntry): void {
  if (verdict?.status === 'active') message.success('角色素材合规校验通过')
  else if (verdict?.status === 'failed') message.error(verdict.errorMessage || '角色素材未通过 Seedance 合规校验')
  else message.info('角色素材仍在处理中')
}

import type { CharacterRecord, CharacterVoiceReference } from '../characters/types'
import { request } from './define'

interface CharacterRequest {
  projectId: string
  characterId: string
}

interface VoiceRequest extends CharacterRequest {
  voiceId: string
}

/** As they are stored now. The page puts them into its store. */
export type StoredVoices = Pick<CharacterRecord, 'voiceReference' | 'voiceReferenceHistory'>

export const voicesRequests = {
  /** The new voice becomes current only when there is none; otherwise it is the first candidate. */
  generateCharacterVoice: request<
    CharacterRequest & { sampleText: string; voiceDescription?: string },
    StoredVoices & { generatedVoiceReference: CharacterVoiceReference }
  >('plotvane:generate-character-voice', '角色声音生成失败'),
  /** Asks for the file in a dialog. */
  uploadCharacterVoice: request<CharacterRequest, StoredVoices & { uploadedVoiceReference: CharacterVoiceReference }>(
    'plotvane:upload-character-voice',
    '角色声音上传失败',
  ),
  readCharacterVoice: request<VoiceRequest, { dataUrl: string; mimeType: string }>(
    'plotvane:read-character-voice',
    '读取角色声音失败',
  ),
  /** Writes the voice to a file that the author names. */
  saveCharacterVoice: request<VoiceRequest, { filePath: string }>('plotvane:save-character-voice', '角色声音下载失败'),
  /** Makes a candidate current. */
  restoreCharacterVoice: request<VoiceRequest, StoredVoices>('plotvane:restore-character-voice', '设置角色声音失败'),
  deleteCharacterVoice: request<VoiceRequest, StoredVoices>('plotvane:delete-character-voice', '删除角色声音失败'),
}

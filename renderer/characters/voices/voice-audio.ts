import type { AssetKit } from '@renderer/assets/kit'
import { platformApi } from '@renderer/platform/api'
import type { CharacterVoiceReference } from '@shared/characters/types'
import { errorMessage } from '@shared/values'
import { ref, shallowReactive, watch } from 'vue'
import type { CharacterEditor } from '../editor/character-editor'

/** The audio of the edited character's voices. It is large, and so is dropped when the editor moves on. */
export function useVoiceAudio({ message }: AssetKit, editor: CharacterEditor) {
  const audioUrls = shallowReactive(new Map<string, string>())
  /** The candidate whose player is open. */
  const playingId = ref('')

  async function load({ id: voiceId }: CharacterVoiceReference): Promise<void> {
    const { owner } = editor
    if (!owner || audioUrls.has(voiceId)) return
    try {
      const answer = await platformApi.readCharacterVoice({
        projectId: owner.projectId,
        characterId: owner.entityId,
        voiceId,
      })
      if (!answer.success) throw new Error(answer.error)
      if (editor.shows(owner)) audioUrls.set(voiceId, answer.dataUrl)
    } catch (error) {
      message.error(errorMessage(error, '读取角色声音失败'))
    }
  }

  async function play(voice: CharacterVoiceReference): Promise<void> {
    playingId.value = voice.id
    await load(voice)
  }

  watch(
    () => [editor.visible, editor.session],
    () => {
      audioUrls.clear()
      playingId.value = ''
    },
    { flush: 'sync' },
  )
  watch([() => editor.visible && editor.record?.voiceReference?.id, () => editor.session], ([voiceId]) => {
    const current = editor.record?.voiceReference
    if (voiceId && current) void load(current)
  })

  return { audioUrls, playingId, play }
}

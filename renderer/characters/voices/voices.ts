// The host owns a character's voices; the page asks and mirrors its answers. It saves before every change:
// the host knows only stored characters, and a save that still waited would write the older voices back.
import type { AssetKit } from '@renderer/assets/kit'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import { platformApi } from '@renderer/platform/api'
import type { StoredVoices } from '@shared/channels/voices'
import type { CharacterVoiceReference } from '@shared/characters/types'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref } from 'vue'
import type { CharacterEditor } from '../editor/character-editor'
import { buildCharacterFormPayload, lacksBasics } from '../editor/character-form'
import { characterVoiceTaskKey } from '../task-keys'
import { useVoiceAudio } from './voice-audio'
import {
  buildEffectiveCharacterVoiceDescription,
  findSpokenLineInChapters,
  normalizeVoiceSample,
  ownSampleLine,
} from './voice-sample'

export type CharacterVoices = ReturnType<typeof useCharacterVoices>

const targetOf = ({ projectId, entityId }: ImageOwner) => ({ projectId, characterId: entityId })

export function useCharacterVoices(kit: AssetKit, editor: CharacterEditor) {
  const { store, message } = kit
  const audio = useVoiceAudio(kit, editor)
  const isUploading = ref(false)
  const downloadingId = ref('')
  const isGenerating = computed(() => store.isAiTaskRunning(characterVoiceTaskKey(editor.id)))

  /** A line from the chapters replaces the fixed one that a form opens with, unless the author was faster. */
  async function proposeSpokenLine(): Promise<void> {
    const { form, record, session } = editor
    const proposed = form.voiceSampleText
    if (!record || !proposed || ownSampleLine(proposed)) return
    const isWanted = () => editor.visible && editor.session === session && form.voiceSampleText === proposed
    const line = await findSpokenLineInChapters(store, record, isWanted).catch(() => undefined)
    if (line && isWanted()) form.voiceSampleText = line
  }

  function mirror({ projectId, entityId }: ImageOwner, { voiceReference, voiceReferenceHistory }: StoredVoices): void {
    store.updateCharacterInProject(projectId, entityId, { voiceReference, voiceReferenceHistory })
  }

  function adoptCurrent(owner: ImageOwner, stored: StoredVoices): void {
    mirror(owner, stored)
    if (!editor.shows(owner)) return
    editor.form.voiceSampleText = stored.voiceReference?.sampleText ?? ''
    audio.playingId.value = ''
  }

  /** Answers whether the work went through. */
  async function attempt(failure: string, work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work()
      return true
    } catch (error) {
      message.error(errorMessage(error, failure))
      return false
    }
  }

  const saveForm = async (action: string) =>
    editor.record ? editor.save() : editor.ensureRecord(`已先创建角色草稿，${action}后会自动保存`)

  async function handleGenerateCharacterVoice(): Promise<void> {
    const { form } = editor
    if (isGenerating.value) return
    if (!editor.record && lacksBasics(form)) return void message.warning('请先填写角色名称和简介，再生成角色声音')
    // Saved first: a proposed line follows the name.
    const owner = await saveForm('生成角色声音')
    if (!owner) return
    const order = {
      sampleText: normalizeVoiceSample(form.voiceSampleText),
      voiceDescription: buildEffectiveCharacterVoiceDescription(buildCharacterFormPayload(form)),
    }
    const asked = form.voiceSampleText
    const entry = {
      owner,
      key: characterVoiceTaskKey(owner.entityId),
      taskKind: 'other',
      label: editor.record?.voiceReference ? '生成声音候选' : '生成角色声音',
      description: `正在使用托管的火山音频模型生成 ${editor.name || '当前角色'} 的 5 秒声音参考`,
      failure: '角色声音生成失败',
      isStoppable: false,
    }

    async function generate(): Promise<void> {
      await kit.ensureSaved()
      const answer = await platformApi.generateCharacterVoice({ ...targetOf(entry.owner), ...order })
      if (!answer.success) throw new Error(answer.error)
      mirror(entry.owner, answer)
      if (!editor.visible || editor.form !== form) return
      const voice = answer.generatedVoiceReference
      const isCandidate = voice.id !== answer.voiceReference?.id
      // A line that was typed meanwhile is for the next voice.
      if (form.voiceSampleText === asked) form.voiceSampleText = voice.sampleText
      if (isCandidate) await audio.play(voice)
      message.success(isCandidate ? '新声音已加入候选，右键候选可设为角色声音' : '角色声音已生成并保存')
    }
    await attempt(entry.failure, () => runImageTask(kit, entry, generate))
  }

  async function handleUploadCharacterVoice(): Promise<void> {
    if (isUploading.value) return
    if (!editor.record && !editor.name) return void message.warning('请先填写角色名称，再上传角色声音')
    const owner = await saveForm('上传角色声音')
    if (!owner) return
    const former = editor.record?.voiceReference
    isUploading.value = true
    await attempt('角色声音上传失败', async () => {
      await kit.ensureSaved()
      const answer = await platformApi.uploadCharacterVoice(targetOf(owner))
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      adoptCurrent(owner, answer)
      const isReplaced = former && former.id !== answer.voiceReference?.id
      message.success(isReplaced ? '音频已上传并设为该角色声音，原声音已保留为候选' : '音频已上传并绑定为该角色声音')
    })
    isUploading.value = false
  }

  async function downloadCharacterVoice({ id: voiceId }: CharacterVoiceReference): Promise<void> {
    const { owner } = editor
    if (!owner || downloadingId.value) return
    downloadingId.value = voiceId
    await attempt('角色声音下载失败', async () => {
      const answer = await platformApi.saveCharacterVoice({ ...targetOf(owner), voiceId })
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      message.success(`角色声音已保存到：${answer.filePath}`)
    })
    downloadingId.value = ''
  }

  async function selectCharacterVoice({ id: voiceId }: CharacterVoiceReference): Promise<void> {
    const { owner } = editor
    if (!owner) return
    await attempt('设置角色声音失败', async () => {
      await kit.ensureSaved()
      const answer = await platformApi.restoreCharacterVoice({ ...targetOf(owner), voiceId })
      if (!answer.success) throw new Error(answer.error)
      adoptCurrent(owner, answer)
      message.success('已设为该角色的声音')
    })
  }

  /** No candidate takes the place of a deleted current voice. */
  async function deleteCharacterVoice({ id: voiceId }: CharacterVoiceReference): Promise<void> {
    const { owner, record } = editor
    if (!owner) return
    const isCurrent = record?.voiceReference?.id === voiceId
    const remove = async () => {
      await kit.ensureSaved()
      const answer = await platformApi.deleteCharacterVoice({ ...targetOf(owner), voiceId })
      if (!answer.success) throw new Error(answer.error)
      mirror(owner, answer)
      audio.audioUrls.delete(voiceId)
      message.success('角色声音已删除')
    }
    await kit.confirm({
      title: isCurrent ? '删除已选角色声音' : '删除声音候选',
      content: `确定删除这条${isCurrent ? '已选' : '候选'}声音吗？文件将从项目资产中移除。`,
      positiveText: '删除',
      accept: () => attempt('删除角色声音失败', remove),
    })
  }

  return proxyRefs({
    ...audio,
    isGenerating,
    isUploading,
    downloadingId,
    proposeSpokenLine,
    handleGenerateCharacterVoice,
    handleUploadCharacterVoice,
    downloadCharacterVoice,
    selectCharacterVoice,
    deleteCharacterVoice,
  })
}

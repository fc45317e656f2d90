// Pictures from which the author picks a character's base appearance. Nothing here confirms one.
import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { activeStyleReferencePaths, type GenerationRequest, generateImage } from '@renderer/assets/tasks/image-requests'
import { type ImageTask, runImageTask, tellImageFailure } from '@renderer/assets/tasks/image-task'
import type { ImageOwner } from '@renderer/store/images/image-lists'
import { hasCompleteAppearance } from '@shared/characters/appearance-review'
import { buildCharacterImagePrompt, type CharacterSubject, visualFormOf } from '@shared/characters/image-prompt'
import { joinLines } from '@shared/visual-style/prompt-text'
import { proxyRefs, ref } from 'vue'
import type { CharacterEditor } from '../editor/character-editor'
import { buildCharacterFormPayload, type CharacterPayload, lacksBasics } from '../editor/character-form'
import { type AppearanceText, requireCompleteAppearance } from './appearance-text'
import { batchWording, editorWording } from './candidate-wording'
import type { CanvasStyleChoice } from './canvas-style'

export type BaseCandidates = ReturnType<typeof useBaseCandidates>

const FAILURE = '角色图片生成并保存失败'

const kindOf = (subject: CharacterSubject) => ({
  assetKind: subject.assetKind,
  characterVisualForm: visualFormOf(subject),
})

function pureRequest(subject: CharacterSubject): GenerationRequest {
  const prompt = subject.appearanceDescription.trim()
  return { ...kindOf(subject), prompt, purePrompt: true, imagePaths: [], referenceOnlyStyle: false }
}

export function useBaseCandidates(
  kit: AssetKit,
  editor: CharacterEditor,
  appearance: AppearanceText,
  canvasStyle: CanvasStyleChoice,
) {
  const { store, message } = kit
  /** Only the appearance text is sent: no style, no sheet, no references. */
  const isPureMode = ref(false)

  function styledRequest({ projectId }: ImageOwner, subject: CharacterSubject): GenerationRequest {
    const style = canvasStyle.inProject(projectId)
    const imagePaths = activeStyleReferencePaths(kit, projectId)
    const { visualStyleProfile: profile, characterUnifiedPrefix } = store.getProjectWorkspace(projectId)
    const prefix = profile ? '' : characterUnifiedPrefix.trim()
    return {
      ...kindOf(subject),
      prompt: joinLines([
        prefix,
        prefix && '（后文的画风与以上要求不一致时，以以上要求为准。）',
        buildCharacterImagePrompt(subject, profile, style, imagePaths.length),
      ]),
      imagePaths,
      referenceOnlyStyle: imagePaths.length > 0,
      renderMode: style?.renderMode,
    }
  }

  async function withAppearance({ owner, token }: ImageTask, payload: CharacterPayload, wish: string) {
    if (hasCompleteAppearance(payload)) return payload
    const appearanceDescription = await appearance.generateAppearanceForCharacter(owner, payload, token, wish)
    return { ...payload, appearanceDescription }
  }

  /** Draws what the form says, saved or not. */
  async function handleGenerateCharacterImage(): Promise<void> {
    const [payload, isPure] = [buildCharacterFormPayload(editor.form), isPureMode.value]
    if (isPure && !payload.appearanceDescription.trim()) return void message.warning('请先填写或生成外型描述')
    if (!editor.record && lacksBasics(editor.form))
      return void message.warning('请先填写角色名称和简介，再生成可后台保存的角色图片')
    if (!kit.requireImageLine()) return
    const owner = await editor.ensureRecord('已先创建角色草稿，图片生成完成后会直接写回这里')
    if (!owner) return
    store.updateCharacter(owner.entityId, { assetKind: payload.assetKind })
    store.flushWorkspaceSync()

    const { appearanceGenerationRequirement: wish } = editor.form
    const order = [isPure, payload]
    let subject: CharacterSubject = payload
    const { label, description } = editorWording(subject, isPure)
    try {
      const { warning } = await runImageTask(
        kit,
        { owner, label, description, order, isPortrait: true, failure: FAILURE },
        async (task) => {
          if (isPure) return generateImage(kit, task, pureRequest(subject))
          subject = await withAppearance(task, payload, wish)
          return generateImage(kit, task, styledRequest(owner, subject))
        },
      )
      if (warning) message.warning(warning)
      else message.success(editorWording(subject, isPure).success)
    } catch (error) {
      tellImageFailure(kit, error, '图片生成失败，请检查图片模型配置')
    }
  }

  /** One character of a batch. Throws. */
  async function generateCharacterImageForCard(
    owner: ImageOwner,
    subject: CharacterSubject,
    parent?: AiTaskCancellation,
  ) {
    const name = subject.name.trim() || '该角色'
    parent?.throwIfCanceled()
    if (!subject.appearanceDescription.trim()) throw new Error(`${name}缺少基础外型描述，请先生成或填写`)
    requireCompleteAppearance(subject.appearanceDescription, `${name}：`)
    const busy = `${name}已有图片正在生成`
    const entry = { ...batchWording(subject), owner, busy, failure: FAILURE, parent }
    await runImageTask(kit, entry, (task) => generateImage(kit, task, styledRequest(owner, subject)))
  }

  return proxyRefs({ isPureMode, handleGenerateCharacterImage, generateCharacterImageForCard })
}

// Pictures from which the author picks a character's base appearance. Nothing here confirms one.
import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { activeStyleReferencePaths, type GenerationRequest, generateImage } from '@renderer/assets/tasks/image-requests'
import { type ImageTask, runImageTask, tellImageFailure } from '@renderer/assets/tasks/image-task'
import { hasCompleteAppearance } from '@shared/characters/appearance-review'
import { buildCharacterImagePrompt, type CharacterSubject, visualFormOf } from '@shared/characters/image-prompt'
import type { ImageOwner } from '@shared/images/types'
import { joinLines } from '@shared/visual-style/prompt-text'
import { proxyRefs, ref } from 'vue'
import type { CharacterEditor } from '../editor/character-editor'
import { buildCharacterFormPayload, type CharacterPayload, lacksBasics } from '../editor/character-form'
import { type AppearanceText, requireCompleteAppearance } from './appearance-text'
import type { CanvasStyleChoice } from './canvas-style'

const CONFIRM_NEXT = '候选已生成；选定封面后请显式确认为基础形象'

// `candidate` is what the editor makes, `asset` what a batch makes.
const WORDING = {
  individual: {
    human: {
      label: 'AI 生成基础形象候选',
      candidate: '首次出场三视图基础形象',
      asset: '首次出场三视图人物',
      success: `首次出场三视图${CONFIRM_NEXT}`,
    },
    'non-human': {
      label: 'AI 生成非人基础形象候选',
      candidate: '首次出场非人形态三视图',
      asset: '首次出场非人形态三视图',
      success: `非人形态三视图${CONFIRM_NEXT}`,
    },
  },
  crowd: {
    human: {
      label: 'AI 生成人群群像资产',
      candidate: '多人正面全身群像',
      asset: '多人正面全身群像',
      success: '人群群像资产已生成并保存在人物资产中',
    },
    'non-human': {
      label: 'AI 生成非人群体资产',
      candidate: '非人群体正面全身群像',
      asset: '非人群体正面全身群像',
      success: '非人群体资产已生成并保存在人物资产中',
    },
  },
}

/**
 * Picks by two keys. A crowd with the human form, for example, gets the crowd.human texts.
 */
const wordingOf = (subject: CharacterSubject) => WORDING[subject.assetKind][visualFormOf(subject)]
const nameOf = ({ name }: CharacterSubject) => name.trim() || '当前角色'

function editorWording(subject: CharacterSubject, isPure: boolean) {
  // Pure mode draws only from the text, so its wording promises neither three views nor a group
  // picture.
  if (isPure) {
    const description = `正在依据 ${nameOf(subject)} 的外型描写生成图片候选`
    return { label: 'AI 生成角色图片候选', description, success: `角色图片${CONFIRM_NEXT}` }
  }
  const { label, candidate, success } = wordingOf(subject)
  return { label, description: `正在为 ${nameOf(subject)} 生成${candidate}候选`, success }
}

function batchWording(subject: CharacterSubject) {
  return { label: 'AI 生成角色图', description: `正在为 ${nameOf(subject)} 生成${wordingOf(subject).asset}资产` }
}

export type BaseCandidates = ReturnType<typeof useBaseCandidates>

const FAILURE = '角色图片生成并保存失败'

/**
 * Shared by the pure and the styled request, so both describe the subject in the same way.
 */
const kindOf = (subject: CharacterSubject) => ({
  assetKind: subject.assetKind,
  characterVisualForm: visualFormOf(subject),
})

function pureRequest(subject: CharacterSubject): GenerationRequest {
  const prompt = subject.appearanceDescription.trim()
  // The empty image list and the missing renderMode keep the project's style out of the request.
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

  // Style, references and prefix are read from the owner's project, because a batch may go on
  // after another project is selected.
  function styledRequest({ projectId }: ImageOwner, subject: CharacterSubject): GenerationRequest {
    const style = canvasStyle.inProject(projectId)
    const imagePaths = activeStyleReferencePaths(kit, projectId)
    const { visualStyleProfile: profile, characterUnifiedPrefix } = store.getProjectWorkspace(projectId)
    // The unified prefix counts only where no style profile exists. When it is empty, the sentence
    // about its priority is empty too.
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
    // A complete description is used as it is, without asking the AI for text.
    if (hasCompleteAppearance(payload)) return payload
    // The task's token goes along as the parent, which ties the writing of the text to the image
    // task.
    const appearanceDescription = await appearance.generateAppearanceForCharacter(owner, payload, token, wish)
    // Returns a copy, so the payload that also stands in `order` stays as it was at the click.
    return { ...payload, appearanceDescription }
  }

  /** Draws what the form says, saved or not. */
  async function handleGenerateCharacterImage(): Promise<void> {
    // Form and mode are fixed here. Typing or switching the mode later does not change the picture
    // under way.
    const [payload, isPure] = [buildCharacterFormPayload(editor.form), isPureMode.value]
    // Pure mode has no other source than this text. The styled mode may start without it, because
    // withAppearance can have it written.
    if (isPure && !payload.appearanceDescription.trim()) return void message.warning('请先填写或生成外型描述')
    // Only a character that is not stored yet needs both, since a record has to be created for it.
    if (!editor.record && lacksBasics(editor.form))
      return void message.warning('请先填写角色名称和简介，再生成可后台保存的角色图片')
    if (!kit.requireImageLine()) return
    const owner = await editor.ensureRecord('已先创建角色草稿，图片生成完成后会直接写回这里')
    if (!owner) return
    // The picture is requested for the form's asset kind, so the record gets the same kind before
    // the task starts.
    store.updateCharacter(owner.entityId, { assetKind: payload.assetKind })
    store.flushWorkspaceSync()

    // Also read before the task, so a wish changed later does not reach this run.
    const { appearanceGenerationRequirement: wish } = editor.form
    const order = [isPure, payload]
    // Replaced inside the task once the appearance is complete, so the success text below is
    // chosen from the subject that was drawn.
    let subject: CharacterSubject = payload
    const { label, description } = editorWording(subject, isPure)
    try {
      const { warning } = await runImageTask(
        kit,
        { owner, label, description, order, isPortrait: true, failure: FAILURE },
        async (task) => {
          // Returns ahead of withAppearance: in pure mode even an incomplete description is sent
          // as the author wrote it.
          if (isPure) return generateImage(kit, task, pureRequest(subject))
          subject = await withAppearance(task, payload, wish)
          return generateImage(kit, task, styledRequest(owner, subject))
        },
      )
      // A warning takes the place of the success message, so only one of them is shown.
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
    // Comes before the text checks, so a canceled batch ends as canceled and not with a complaint
    // about a missing description.
    parent?.throwIfCanceled()
    // An empty text gets its own message, which says what to do. The next check lists what a
    // written text still lacks.
    if (!subject.appearanceDescription.trim()) throw new Error(`${name}缺少基础外型描述，请先生成或填写`)
    requireCompleteAppearance(subject.appearanceDescription, `${name}：`)
    const busy = `${name}已有图片正在生成`
    const entry = { ...batchWording(subject), owner, busy, failure: FAILURE, parent }
    // Uses the styled request whatever isPureMode says, and does not write a missing appearance as
    // the editor's path does.
    await runImageTask(kit, entry, (task) => generateImage(kit, task, styledRequest(owner, subject)))
  }

  return proxyRefs({ isPureMode, handleGenerateCharacterImage, generateCharacterImageForCard })
}

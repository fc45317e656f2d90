// The base appearance description, which a character's pictures are drawn from.
import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { useDescriptionTask } from '@renderer/assets/tasks/description-task'
import { changeRecord } from '@renderer/store/change-record'
import type { ImageOwner } from '@renderer/store/images/image-lists'
import {
  completedAppearance,
  INCOMPLETE_APPEARANCE,
  reviewCharacterBaseAppearanceCompleteness,
} from '@shared/characters/appearance-review'
import type { CharacterSubject } from '@shared/characters/image-prompt'
import { characterTagLabels } from '@shared/characters/tags'
import type { CharacterRecord } from '@shared/characters/types'
import { projectBasics } from '@shared/projects/basics'
import { buildCharacterProjectEraContext } from '@shared/visual-style/era-guards'
import { buildCharacterVisualStyleContext } from '@shared/visual-style/style-prompts'
import { computed, proxyRefs } from 'vue'
import { type CharacterEditor, characterOf } from '../editor/character-editor'
import { buildCharacterFormPayload, lacksBasics } from '../editor/character-form'

export type AppearanceText = ReturnType<typeof useAppearanceText>

type Source = CharacterSubject &
  Pick<CharacterRecord, 'firstSeenTitle' | 'ageProfile' | 'sourceEvidence' | 'identityAnchors' | 'continuityCostume'>

export function requireCompleteAppearance(appearanceDescription: string, preface = ''): void {
  const problems = reviewCharacterBaseAppearanceCompleteness({ appearanceDescription })
  if (problems.length > 0) throw new Error(preface + problems.join('；'))
}

/** People are drawn in a style of their own. Where its medium is another, the project's rules would contradict it. */
function visualStyleContextOf({ store }: AssetKit, projectId: string): string {
  const profile = store.getProjectWorkspace(projectId).visualStyleProfile
  const isFollowed = profile?.renderMode === store.characterCanvasStyleOf(projectId)?.renderMode
  return profile && isFollowed ? buildCharacterVisualStyleContext(profile) : ''
}

function orderOf(kit: AssetKit, owner: ImageOwner, source: Source, userAppearanceRequirement?: string) {
  const { store } = kit
  const { projectId, entityId } = owner
  const workspace = store.getProjectWorkspace(projectId)
  const context = {
    ...projectBasics(store.projects.find(({ id }) => id === projectId)),
    projectEraContext: buildCharacterProjectEraContext(workspace),
    characterId: entityId,
    characterName: source.name,
    characterFirstSeenTitle: source.firstSeenTitle,
    assetKind: source.assetKind,
    characterRole: source.role,
    characterDescription: source.description,
    characterAgeDescription: source.ageProfile.ageDescription,
    characterAgeBasis: source.ageProfile.basis,
    characterAgeLifeStage: source.ageProfile.lifeStage,
    characterSourceEvidence: source.sourceEvidence,
    characterTags: characterTagLabels(source.tags),
    characterIdentityAnchors: source.identityAnchors,
    characterContinuityCostume: source.continuityCostume,
    currentAppearanceDescription: source.appearanceDescription,
    characterUnifiedPrefix: workspace.characterUnifiedPrefix.trim(),
    characterVisualStyleContext: visualStyleContextOf(kit, projectId),
    userAppearanceRequirement,
  }
  return { owner, name: source.name, context }
}

export function useAppearanceText(kit: AssetKit, editor: CharacterEditor) {
  const { store, message } = kit
  const { writeForEditor, writeAsStep, ...state } = useDescriptionTask(kit, editor, {
    task: 'character-appearance',
    taskKind: 'character',
    label: 'AI 生成外型',
    noun: '外型描述',
    subject: '外型描述',
    success: '外型描述已生成并保存',
    empty: 'AI 未返回有效外型描述',
    cut: `${INCOMPLETE_APPEARANCE}AI 的回答没有写完，请重试`,
    textOf: (result) => result.appearanceDescription,
    typed: computed({
      get: () => editor.form.appearanceDescription,
      set: (text) => (editor.form.appearanceDescription = text),
    }),
    stored: (owner) => characterOf(kit, owner)?.appearanceDescription,
    keep: ({ projectId, entityId: id }, { base, own }) =>
      changeRecord(
        store,
        { projectId, list: 'characters', id },
        { base: { appearanceDescription: base }, own: { appearanceDescription: own } },
        { late: 'yields' },
      ),
  })

  /** Saves the form first. */
  async function handleGenerateAppearance(): Promise<void> {
    const { form } = editor
    if (state.isRunning.value) return
    if (lacksBasics(form)) return void message.warning('请先填写角色名称和角色简介，再生成外型描述')
    const source = buildCharacterFormPayload(form)
    const owner = await editor.save()
    if (owner) await writeForEditor(orderOf(kit, owner, source, form.appearanceGenerationRequirement))
  }

  /** What is written already stays, and the answer stands behind it. Throws, also when no picture could be drawn from it. */
  async function generateAppearanceForCharacter(owner: ImageOwner, source: Source, parent?: AiTaskCancellation) {
    const { appearanceDescription } = source
    return writeAsStep(orderOf(kit, owner, source), appearanceDescription, parent, (answer) => {
      const text = completedAppearance(appearanceDescription, answer)
      requireCompleteAppearance(text)
      return text
    })
  }

  return proxyRefs({ ...state, handleGenerateAppearance, generateAppearanceForCharacter })
}

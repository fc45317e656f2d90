// The base appearance description, which a character's pictures are drawn from.
import { type AiAnswer, type AiRequest, isAiCanceled, requestAi } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import type { ImageOwner } from '@renderer/store/images/image-lists'
import { projectBasics } from '@renderer/workbench/ai-action'
import { INCOMPLETE_APPEARANCE, reviewCharacterBaseAppearanceCompleteness } from '@shared/characters/appearance-review'
import type { CharacterSubject } from '@shared/characters/image-prompt'
import { characterTagLabels } from '@shared/characters/tags'
import type { CharacterRecord } from '@shared/characters/types'
import { errorMessage } from '@shared/values'
import { buildCharacterProjectEraContext } from '@shared/visual-style/era-guards'
import { computed, proxyRefs } from 'vue'
import { type CharacterEditor, characterOf } from '../editor/character-editor'
import { buildCharacterFormPayload, lacksBasics } from '../editor/character-form'
import { resolveCharacterAppearanceTaskKey } from '../task-keys'

export type AppearanceText = ReturnType<typeof useAppearanceText>

type Source = CharacterSubject &
  Pick<CharacterRecord, 'firstSeenTitle' | 'ageProfile' | 'sourceEvidence' | 'identityAnchors' | 'continuityCostume'>

export function requireCompleteAppearance(appearanceDescription: string, preface = ''): void {
  const problems = reviewCharacterBaseAppearanceCompleteness({ appearanceDescription })
  if (problems.length > 0) throw new Error(preface + problems.join('；'))
}

function appearanceRequest(
  { store }: AssetKit,
  { projectId, entityId }: ImageOwner,
  source: Source,
  failureText: string,
  userAppearanceRequirement?: string,
): AiRequest<'character-appearance'> {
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
    userAppearanceRequirement,
  }
  return { task: 'character-appearance', context, failureText }
}

/** The text replaces the stored one at once, so one that was cut off is refused. */
function textOf({ result }: AiAnswer<{ appearanceDescription: string }>): string {
  const text = result.appearanceDescription.trim()
  if (!text) throw new Error('AI 未返回有效外型描述')
  if (result.truncated) throw new Error(`${INCOMPLETE_APPEARANCE}AI 的回答没有写完，请重试`)
  return text
}

const entryOf = ({ entityId }: ImageOwner, { name }: Source) => ({
  key: resolveCharacterAppearanceTaskKey(entityId),
  label: 'AI 生成外型',
  description: `正在为 ${name.trim() || '当前角色'} 生成外型描述`,
})

export function useAppearanceText(kit: AssetKit, editor: CharacterEditor) {
  const { store, message, panel } = kit
  const isBeingWritten = (id: string) => store.isAiTaskRunning(resolveCharacterAppearanceTaskKey(id))
  const isRunning = computed(() => isBeingWritten(editor.id))

  function keep(owner: ImageOwner, appearanceDescription: string): void {
    if (!characterOf(kit, owner)) throw new Error('角色已不存在，外型描述未保存')
    store.updateCharacterInProject(owner.projectId, owner.entityId, { appearanceDescription })
    if (editor.shows(owner)) editor.form.appearanceDescription = appearanceDescription
  }

  /** Saves the form first. It takes any text: the author is there to judge it. */
  async function handleGenerateAppearance(): Promise<void> {
    if (isRunning.value) return
    if (lacksBasics(editor.form)) return void message.warning('请先填写角色名称和角色简介，再生成外型描述')
    const failure = 'AI 生成外型失败，请检查模型配置'
    const source = buildCharacterFormPayload(editor.form)
    const owner = editor.save()
    try {
      const answer = await requestTrackedAi(
        { ...entryOf(owner, source), kind: 'character', panel, projectId: owner.projectId },
        appearanceRequest(kit, owner, source, failure, editor.form.appearanceGenerationRequirement),
      )
      keep(owner, textOf(answer))
      store.flushWorkspaceSync()
      message.success('外型描述已生成并保存')
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, failure))
    }
  }

  /** The step before a picture. Throws, also when no picture could be drawn from the new text. */
  async function generateAppearanceForCharacter(owner: ImageOwner, source: Source, parent?: AiTaskCancellation) {
    if (store.selectedProjectId !== owner.projectId) throw new Error('当前项目已切换，返回原项目后可继续生成')
    if (isBeingWritten(owner.entityId)) throw new Error(`${source.name.trim() || '该角色'}正在生成外型描述`)
    const failure = 'AI 生成外型失败'
    const entry = { ...entryOf(owner, source), owner, taskKind: 'character', failure, timeoutMs: 0, parent }
    return runImageTask(kit, entry, async ({ key, token }) => {
      const answer = await requestAi(appearanceRequest(kit, owner, source, failure), { clientTaskId: key })
      token.throwIfCanceled()
      const text = textOf(answer)
      requireCompleteAppearance(text)
      keep(owner, text)
      return text
    })
  }

  return proxyRefs({
    isRunning,
    isBeingWritten,
    handleGenerateAppearance,
    generateAppearanceForCharacter,
    stop: () => store.cancelAiTask(resolveCharacterAppearanceTaskKey(editor.id)),
  })
}

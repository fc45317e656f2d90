// The video line reviews reference pictures by itself. Its verdicts are kept with the character.
import type { AssetKit } from '@renderer/assets/kit'
import { platformApi } from '@renderer/platform/api'
import { changeRecord } from '@renderer/store/change-record'
import { messagesOf } from '@renderer/store/other-work'
import { allImagesOf } from '@shared/assets/kinds'
import { CHARACTER_MEDIA_VALIDATION, characterMediaValidationKey } from '@shared/assets/task-keys'
import type { ProjectValidationOutcome } from '@shared/channels/characters'
import { normalizeCharacterAssetCompliance } from '@shared/characters/compliance'
import type { CharacterAssetCompliance, CharacterAssetComplianceEntry } from '@shared/characters/types'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage, uniqueTrimmedList } from '@shared/values'
import { computed, proxyRefs, reactive } from 'vue'
import { characterOf } from '../editor/character-editor'

export type Compliance = ReturnType<typeof useCompliance>

/**
 * An entry that failed shows its own errorMessage, and the fixed text only when that message is
 * empty. A missing entry is answered before the lookup, since there is no status to look up.
 */
export function complianceLabel(entry?: CharacterAssetComplianceEntry): string {
  if (!entry) return '待校验'
  return {
    active: '已通过 Seedance 合规校验',
    failed: entry.errorMessage || '未通过 Seedance 合规校验',
    processing: 'Seedance 合规校验处理中',
    pending: '等待 Seedance 合规校验',
  }[entry.status]
}

/**
 * Caps the reasons in one message, however many images failed.
 */
const MAX_REASONS = 2

/** An image without a verdict counts as still being looked at. */
export function summarizeValidation(
  targets: readonly { id: string; images: readonly string[] }[],
  { complianceByCharacter, errors }: Pick<ProjectValidationOutcome, 'complianceByCharacter' | 'errors'>,
): { type: 'success' | 'warning'; text: string } {
  // Makes one slot for each target image. An image without an entry stays in the list as
  // undefined, so it still counts in the total, and answers about images outside the targets are
  // left out.
  const verdicts = targets.flatMap(({ id, images }) => images.map((image) => complianceByCharacter[id]?.[image]))
  const statuses = verdicts.map((verdict) => verdict?.status)
  const count = (wanted: string) => statuses.filter((status) => status === wanted).length
  const [passed, failed] = [count('active'), count('failed')]
  // With 5 images, 3 active and 1 failed, the share reads 3/5 and processing is 1. That remainder
  // covers processing, pending and missing verdicts alike.
  const [share, processing] = [`通过 ${passed}/${statuses.length}`, statuses.length - passed - failed]
  // An error stands for a character whose check did not finish, so it leads to this branch even
  // when no image failed.
  if (failed > 0 || errors.length > 0) {
    const unfinished = errors.length > 0 ? `，${errors.length} 个角色未完成` : ''
    // Reasons of failed images are handed over ahead of the characters' errors, so they come first
    // when the list is cut to MAX_REASONS.
    const reasons = uniqueTrimmedList(
      [
        ...verdicts.map((verdict) => verdict?.status === 'failed' && verdict.errorMessage),
        ...errors.map((one) => one.error),
      ],
      { maxItems: MAX_REASONS },
    )
    const why = reasons.length > 0 ? `：${reasons.join('；')}` : ''
    return { type: 'warning', text: `角色图片校验完成：${share}，失败 ${failed} 张${unfinished}${why}` }
  }
  if (processing > 0) return { type: 'warning', text: `角色图片已上传：${share}，仍有 ${processing} 张处理中` }
  // Reached only with no failure, no error and nothing left over, so `passed` equals the number of
  // target images here.
  return { type: 'success', text: `已上传并校验全部角色图片（${passed} 张）` }
}

type Message = AssetKit['message']

function tellVerdict(message: Message, verdict?: CharacterAssetComplianceEntry): void {
  // A missing verdict ends in the last branch, together with pending and processing.
  if (verdict?.status === 'active') message.success('角色素材已通过 Seedance 合规校验')
  else if (verdict?.status === 'failed') message.error(verdict.errorMessage || '角色素材未通过 Seedance 合规校验')
  else message.warning('角色素材仍在处理中，请稍后再次校验')
}

/** `tell` says how the check of one image ended. */
export function useCompliance(kit: AssetKit, tell = tellVerdict) {
  const { store, message, panel } = kit
  const busy = reactive(new Set<string>())
  // The image is part of the key, so two images of one character can be checked at the same time.
  const keyOf = ({ entityId }: ImageOwner, image: string) => `${entityId}:${image}`
  // Looks for the key under which validateAllCharacterAssets registers its task. It follows the
  // selected project, so a check running in another project does not show here.
  const projectCheck = computed(() =>
    store.runningAiTasks.find(({ key }) => key === characterMediaValidationKey(store.selectedProjectId)),
  )

  /** `known` is from when the check began: a verdict that came meanwhile is newer. */
  function merge(owner: ImageOwner, answers: CharacterAssetCompliance, known: CharacterAssetCompliance = {}): void {
    const verdicts = normalizeCharacterAssetCompliance(answers)
    const address = { projectId: owner.projectId, list: 'characters' as const, id: owner.entityId }
    // `own` lays the new verdicts over the known ones, so a check of one image keeps those of the
    // others. With known {a: active} and answer {b: failed}, `own` holds both and `base` only a.
    const change = { base: { assetCompliance: known }, own: { assetCompliance: { ...known, ...verdicts } } }
    changeRecord(store, address, change, { late: 'yields' })
  }

  async function validateCharacterAsset(owner: ImageOwner, image: string): Promise<void> {
    const key = keyOf(owner, image)
    // A second click on the same image does nothing while the first request runs.
    if (busy.has(key)) return
    busy.add(key)
    // Must be read before the request. Read afterwards, it would already contain verdicts that
    // arrived meanwhile, and merge could not tell them from old ones.
    const known = characterOf(kit, owner)?.assetCompliance
    try {
      const { projectId, entityId: characterId } = owner
      const answer = await platformApi.validateCharacterAssets({
        projectId,
        characterId,
        imagePaths: [image],
        force: true,
      })
      // A refusal is thrown so that it is reported in the same place as a failed call.
      if (!answer.success) throw new Error(answer.error)
      merge(owner, answer.compliance, known)
      // The whole answer has been merged, but `tell` hears only about the image that was asked
      // for.
      tell(message, answer.compliance[image])
    } catch (error) {
      message.error(errorMessage(error, '角色素材校验失败'))
    } finally {
      // Runs after a failure too, otherwise the image would stay busy and could not be checked
      // again.
      busy.delete(key)
    }
  }

  async function validateAllCharacterAssets(): Promise<void> {
    if (projectCheck.value) return
    // Held in a constant because the selection can change while the request runs. The request, the
    // merges and the closing message all go by this project.
    const projectId = store.selectedProjectId
    const targets = store.characters.map((character) => ({ id: character.id, images: allImagesOf(character) }))
    // The verdicts at the start, by character, for the same reason as `known` in the check of one
    // image.
    const known = new Map(store.characters.map(({ id, assetCompliance }) => [id, assetCompliance]))
    const total = targets.reduce((sum, { images }) => sum + images.length, 0)
    if (total === 0) return void message.info('当前没有可校验的角色图片')
    const entry = {
      key: characterMediaValidationKey(projectId),
      kind: 'character',
      label: '一键校验角色图片',
      description: CHARACTER_MEDIA_VALIDATION,
      panel,
      projectId,
      timeoutMs: 0,
      progress: { completed: 0, total },
    }
    // Forty characters take long, and their author is elsewhere.
    const closing = messagesOf(store, projectId, message)
    try {
      const outcome = await store.runTrackedAiTask(entry, async () => {
        const answer = await platformApi.validateAllCharacterAssets({ projectId, force: true })
        // Thrown inside the tracked work, so the task itself ends in failure and not only this
        // function.
        if (!answer.success) throw new Error(answer.error)
        return answer
      })
      // Each character is merged by itself into the project where the check began. An id that is
      // not in `known` gets the empty default of merge.
      for (const [id, verdicts] of Object.entries(outcome.complianceByCharacter))
        merge(kit.ownerOf(id, projectId), verdicts, known.get(id))
      const { type, text } = summarizeValidation(targets, outcome)
      // `type` is the name of the message method, either success or warning.
      closing[type](text)
    } catch (error) {
      closing.error(errorMessage(error, '批量角色素材校验失败'))
    }
  }

  return proxyRefs({
    /** The running check of all characters. */
    projectCheck,
    isChecking: (owner: ImageOwner, image: string) => busy.has(keyOf(owner, image)),
    validateCharacterAsset,
    validateAllCharacterAssets,
  })
}

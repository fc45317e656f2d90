// The AI writes the text from which a record's pictures are drawn.
import { type AiAnswer, type AiRequest, isAiCanceled, requestAi } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { accountResets } from '@renderer/store/account-resets'
import { inItsWork } from '@renderer/store/other-work'
import type { AiEnhanceValue } from '@renderer/workbench/ai-enhance'
import { useTextOffer } from '@renderer/workbench/text-offer'
import { doubtAbout } from '@shared/ai/doubtful-text'
import { withFate } from '@shared/ai/fate'
import type { AiResultOf } from '@shared/ai/tasks/table'
import type { Change, ContestedField } from '@shared/changes/types'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { computed, type Ref, shallowReactive, watch } from 'vue'
import type { AssetEditor } from '../editor'
import type { AssetKit } from '../kit'
import type { AiTaskCancellation } from './cancellation'
import { runImageTask } from './image-task'

type DescriptionKind = 'character-appearance' | 'scene-visual-description'

interface DescriptionRules<Kind extends DescriptionKind> {
  /** With the record's id it is also the key in the task list. */
  task: Kind
  taskKind: string
  label: string
  /** What the texts call the description, and what it is a description of. */
  noun: string
  subject: string
  success: string
  /** The errors for an answer without a text, and for one that was cut off. */
  empty: string
  cut: string
  textOf(result: AiResultOf<Kind>): string
  /** How many characters are asked for at least, which may be far fewer than there are. */
  length?: number
  /** The text in the open form. */
  typed: Ref<string>
  stored(owner: ImageOwner): string | undefined
  /** Changes the record. Answers what somebody else has changed meanwhile, or nothing when the record is gone. */
  keep(owner: ImageOwner, change: Change<string>): ContestedField[] | undefined
}

interface DescriptionOrder<Kind extends DescriptionKind> extends Omit<AiRequest<Kind>, 'task' | 'failureText'> {
  owner: ImageOwner
  name: string
}

/** By task: what the AI has written for a record that has a text. Its form offers it, now or when it is opened. */
const waitingTexts = shallowReactive(new Map<string, string>())
accountResets.add(() => waitingTexts.clear())

export function useDescriptionTask<Kind extends DescriptionKind>(
  kit: AssetKit,
  editor: AssetEditor,
  rules: DescriptionRules<Kind>,
) {
  const { store, message, panel } = kit
  const { task, taskKind, label, noun, typed } = rules
  const keptOwn = `已保留现有的${noun}；打开这个${kit.label}，可与 AI 写的对照`
  const { offer, propose, takeOffer } = useTextOffer(noun, typed)
  const keyOf = (id: string) => `${task}:${id}`
  const isBeingWritten = (id: string) => store.isAiTaskRunning(keyOf(id))
  const entryOf = ({ entityId }: ImageOwner, name: string) => ({
    key: keyOf(entityId),
    label,
    description: `正在为 ${name.trim() || `当前${kit.label}`} 生成${rules.subject}`,
  })

  const textsOf = (owner: ImageOwner) => ({
    stored: rules.stored(owner) ?? '',
    typed: editor.shows(owner) ? typed.value : undefined,
  })

  /**
   * Writes record and form. Where the text was changed since the order, or may not go, it stands: this answers false, and
   * the new one waits for the form.
   */
  function replace(owner: ImageOwner, before: ReturnType<typeof textsOf>, text: string, mayGo = true): boolean {
    const now = textsOf(owner)
    const isRetyped = now.typed !== undefined && now.typed !== before.typed && now.typed !== before.stored
    const isKept = mayGo && !isRetyped && rules.keep(owner, { base: before.stored, own: text })?.length === 0
    if (isKept && now.typed !== undefined) typed.value = text
    if (!isKept) waitingTexts.set(keyOf(owner.entityId), text)
    return isKept
  }

  /** Throws, since a text that was cut off must replace none. */
  function read({ result }: AiAnswer<AiResultOf<Kind>>): string {
    const text = rules.textOf(result).trim()
    if (!text) throw new Error(rules.empty)
    if (result.truncated) throw new Error(rules.cut)
    return text
  }

  function requireRecord(owner: ImageOwner): void {
    if (!kit.recordOf(owner)) throw new Error(`${kit.label}已不存在，${noun}未保存`)
  }

  /** Reports by messages. It takes any text: the author is there to judge it. */
  async function writeForEditor({ owner, name, ...request }: DescriptionOrder<Kind>): Promise<void> {
    const failureText = `${label}失败，请检查模型配置`
    const entry = { ...entryOf(owner, name), kind: taskKind, panel, projectId: owner.projectId }
    const before = textsOf(owner)
    try {
      const text = read(await requestTrackedAi(entry, { ...request, task, failureText }))
      requireRecord(owner)
      if (replace(owner, before, text, !before.stored.trim())) {
        store.flushWorkspaceSync()
        message.success(rules.success)
      } else if (!editor.shows(owner)) {
        message.warning(inItsWork(store, owner.projectId, `“${name}”：${keptOwn}`), { duration: 8000 })
      }
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, failureText))
    }
  }

  /**
   * The step before a picture. `asked` is the text that it is asked about: a batch does not know what stands unsaved in
   * an open form. Throws, also what `complete` throws, which may add to the new text.
   */
  async function writeAsStep(
    { owner, name, ...request }: DescriptionOrder<Kind>,
    asked: string,
    parent?: AiTaskCancellation,
    complete = (text: string) => text,
  ): Promise<string> {
    if (isBeingWritten(owner.entityId)) throw new Error(`${name.trim() || `该${kit.label}`}正在生成${noun}`)
    const entry = { ...entryOf(owner, name), parent, owner, taskKind, failure: `${label}失败` }
    const before = { ...textsOf(owner), typed: asked }
    return runImageTask(kit, entry, async ({ key, token, failure }) => {
      const answer = await requestAi({ ...request, task, failureText: failure }, { clientTaskId: key })
      token.throwIfCanceled()
      const text = complete(read(answer))
      requireRecord(owner)
      const doubt = doubtAbout(text, { length: rules.length, replaced: before.stored })
      if (!replace(owner, before, text, !doubt))
        throw withFate('unusable', new Error([doubt, keptOwn].filter(Boolean).join('，')))
      return text
    })
  }

  watch(
    [() => editor.visible && waitingTexts.get(keyOf(editor.id)), () => editor.session],
    ([text]) => {
      if (text) propose(text)
      else offer.show = false
    },
    // Not before the form itself is there, which would cover it.
    { flush: 'post', immediate: true },
  )

  return {
    isBeingWritten,
    /** For the record in the editor, as is `stop`. */
    isRunning: computed(() => isBeingWritten(editor.id)),
    stop: () => store.cancelAiTask(keyOf(editor.id)),
    offer,
    takeOffer(values: Record<string, AiEnhanceValue>): void {
      takeOffer(values)
      waitingTexts.delete(keyOf(editor.id))
    },
    writeForEditor,
    writeAsStep,
  }
}

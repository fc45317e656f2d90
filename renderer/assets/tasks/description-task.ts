// The AI writes the text from which a record's pictures are drawn.
import { type AiAnswer, type AiRequest, isAiCanceled, requestAi } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import type { ImageOwner } from '@renderer/store/images/image-lists'
import type { AiResultOf } from '@shared/ai/tasks/table'
import { errorMessage } from '@shared/values'
import { computed } from 'vue'
import type { AssetEditor } from '../editor'
import type { AssetKit } from '../kit'
import { type ImageTaskEntry, runImageTask } from './image-task'

type DescriptionKind = 'character-appearance' | 'scene-visual-description'

export interface DescriptionRules<Kind extends DescriptionKind> {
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
  /** Writes the record, and the form while it shows that. */
  keep(owner: ImageOwner, text: string): void
}

interface DescriptionOrder<Kind extends DescriptionKind> extends Omit<AiRequest<Kind>, 'task' | 'failureText'> {
  owner: ImageOwner
  name: string
}

export function useDescriptionTask<Kind extends DescriptionKind>(
  kit: AssetKit,
  editor: AssetEditor,
  rules: DescriptionRules<Kind>,
) {
  const { store, message, panel } = kit
  const { task, taskKind, label, noun } = rules
  const keyOf = (id: string) => `${task}:${id}`
  const isBeingWritten = (id: string) => store.isAiTaskRunning(keyOf(id))
  const entryOf = ({ entityId }: ImageOwner, name: string) => ({
    key: keyOf(entityId),
    label,
    description: `正在为 ${name.trim() || `当前${kit.label}`} 生成${rules.subject}`,
  })

  /** The text replaces the stored one at once, so one that was cut off is refused. */
  function accept(owner: ImageOwner, { result }: AiAnswer<AiResultOf<Kind>>, review?: (text: string) => void): string {
    const text = rules.textOf(result).trim()
    if (!text) throw new Error(rules.empty)
    if (result.truncated) throw new Error(rules.cut)
    review?.(text)
    if (!kit.recordOf(owner)) throw new Error(`${kit.label}已不存在，${noun}未保存`)
    rules.keep(owner, text)
    return text
  }

  /** Reports by messages. It takes any text: the author is there to judge it. */
  async function writeForEditor({ owner, name, ...request }: DescriptionOrder<Kind>): Promise<void> {
    const failureText = `${label}失败，请检查模型配置`
    const entry = { ...entryOf(owner, name), kind: taskKind, panel, projectId: owner.projectId }
    try {
      accept(owner, await requestTrackedAi(entry, { ...request, task, failureText }))
      store.flushWorkspaceSync()
      message.success(rules.success)
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, failureText))
    }
  }

  /** The step before a picture. Throws, also what `review` throws about the new text. */
  async function writeAsStep(
    { owner, name, ...request }: DescriptionOrder<Kind>,
    limits: Pick<ImageTaskEntry, 'parent' | 'timeoutMs'>,
    review?: (text: string) => void,
  ): Promise<string> {
    if (isBeingWritten(owner.entityId)) throw new Error(`${name.trim() || `该${kit.label}`}正在生成${noun}`)
    const entry = { ...entryOf(owner, name), ...limits, owner, taskKind, failure: `${label}失败` }
    return runImageTask(kit, entry, async ({ key, token, failure }) => {
      const answer = await requestAi({ ...request, task, failureText: failure }, { clientTaskId: key })
      token.throwIfCanceled()
      return accept(owner, answer, review)
    })
  }

  return {
    isBeingWritten,
    /** For the record in the editor, as is `stop`. */
    isRunning: computed(() => isBeingWritten(editor.id)),
    stop: () => store.cancelAiTask(keyOf(editor.id)),
    writeForEditor,
    writeAsStep,
  }
}

import { type AiRequest, flawOf, isAiCanceled, requestAi } from '@renderer/ai/client'
import { trackAi } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import type { TypedTaskKind } from '@shared/ai/tasks/table'
import { keptTags } from '@shared/characters/read-tags'
import { asRecord, errorMessage, trimmedList, trimmedText, uniqueTrimmedList } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, onScopeDispose, type Ref, shallowReactive, watch } from 'vue'

const ENHANCE_FAILED = 'AI 补充失败，请检查模型配置'

/** A list of texts for the type "tags". */
export type AiEnhanceValue = string | string[]

export interface AiEnhanceField {
  key: string
  label: string
  type: 'text' | 'textarea' | 'select' | 'tags'
  original: AiEnhanceValue
  suggested: AiEnhanceValue
  /** Only such a field is offered. */
  changed: boolean
}

interface EnhancedField<Key> extends Pick<AiEnhanceField, 'label' | 'type'> {
  key: Key
  /** For a field that holds a number: it is offered rounded, and adopted through this. */
  toNumber?(text: string): number
}

interface Enhancement<Key extends string, Kind extends TypedTaskKind> {
  taskKey: string
  /** Whether the editor is open. Closing it stops the request, whose answer would meet another record. */
  isOpen: Ref<boolean>
  form: Ref<Record<Key, AiEnhanceValue | number>>
  fields(): EnhancedField<Key>[]
  task(): Omit<AiTaskInput, 'key'>
  request(): AiRequest<Kind> | Promise<AiRequest<Kind>>
}

/** A model thinks of traits. What the program reads in the others stays. */
function tagsFor(held: unknown, answer: unknown): string[] {
  const suggested = trimmedList(answer)
  return suggested.length > 0 ? uniqueTrimmedList([...suggested, ...keptTags(trimmedList(held), suggested)]) : []
}

function suggestionOf({ toNumber, ...field }: EnhancedField<string>, held: unknown, answer: unknown): AiEnhanceField {
  const text = toNumber && typeof answer === 'number' ? String(Math.round(answer)) : trimmedText(answer)
  const [original, suggested] =
    field.type === 'tags' ? [trimmedList(held), tagsFor(held, answer)] : [String(held), text]
  const changed = suggested.length > 0 && JSON.stringify(suggested) !== JSON.stringify(original)
  return { ...field, original, suggested, changed }
}

export type AiEnhance = ReturnType<typeof useAiEnhance>

/** The "AI 补充" of an editor. It changes the form only; nothing is stored. */
export function useAiEnhance<Key extends string, Kind extends TypedTaskKind = TypedTaskKind>({
  taskKey,
  isOpen,
  form,
  fields,
  task,
  request,
}: Enhancement<Key, Kind>) {
  const store = useAppStore()
  const message = useMessage()
  const preview = shallowReactive({ show: false, fields: [] as AiEnhanceField[] })
  const loading = computed(() => store.isAiTaskRunning(taskKey))
  const stop = () => store.cancelAiTask(taskKey)

  async function start(): Promise<void> {
    if (loading.value) return
    try {
      const { result } = await trackAi({ ...task(), key: taskKey, isOneOrder: true }, async (run) =>
        requestAi({ clientKey: taskKey, ...(await request()), failureText: ENHANCE_FAILED }, run),
      )
      const flaw = flawOf(result)
      if (flaw) message.warning(flaw)
      preview.fields = fields().map((field) => suggestionOf(field, form.value[field.key], asRecord(result)[field.key]))
      preview.show = true
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, ENHANCE_FAILED))
    }
  }

  function apply(values: Record<string, AiEnhanceValue>): void {
    for (const { key, toNumber } of fields()) {
      const value = values[key]
      if (value !== undefined) form.value[key] = toNumber ? toNumber(String(value)) : value
    }
    preview.show = false
  }

  watch(isOpen, (open) => open || stop())
  onScopeDispose(stop)
  return { preview, loading, start, stop, apply }
}

import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { computed, type Ref, shallowRef, watch } from 'vue'
import type { CollaborativeOpening } from './collaborative-opening'
import type { WizardForm } from './form'
import { type KeptOpening, keptOpenings } from './kept-openings'
import type { WizardMessages } from './use-wizard-ai'

interface OpenWizard {
  form: Ref<WizardForm>
  opening: CollaborativeOpening
  message: WizardMessages
}

/** Keeps the opening on show with every change, and lists those that were left unfinished. */
export function useKeptOpenings({ form, opening, message }: OpenWizard) {
  const store = useAppStore()
  const ask = useConfirm()
  const stored = shallowRef(keptOpenings.list())
  const hasDrafts = computed(() => opening.stages.value.some(({ draftMarkdown }) => draftMarkdown))
  const isCreated = (id: string) => store.projects.some((project) => project.id === id)
  let isKept = true

  function keep(): void {
    if (!hasDrafts.value) return
    const wasKept = isKept
    isKept = keptOpenings.keep({ ...opening.progress.value, form: form.value })
    if (wasKept && !isKept) message.warning('草案无法暂存，创建项目之前请不要离开本页。', { duration: 6000 })
  }

  /** False when the author would rather keep the drafts. */
  async function discard(id: string): Promise<boolean> {
    const isConfirmed = await ask({
      title: '放弃这些草案？',
      content: '项目还没有创建。放弃之后，各阶段的草案和确认结果都不会保留。',
      positiveText: '放弃草案',
      negativeText: '保留草案',
      danger: true,
    })
    if (isConfirmed) keptOpenings.forget(id)
    stored.value = keptOpenings.list()
    return isConfirmed
  }

  async function forgetOnceStored(id: string): Promise<void> {
    if (isCreated(id) && (await store.persistWorkspace()).success) keptOpenings.forget(id)
  }

  watch(opening.progress, keep, { deep: true })
  const unfinished = computed((): KeptOpening[] => stored.value.filter(({ id }) => !isCreated(id)))
  return { unfinished, hasDrafts, keep, discard, forgetOnceStored }
}

import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { followRecord } from '@renderer/workbench/cards/follow-record'
import { isProjectConstraint } from '@shared/knowledge/constraints'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { useMessage } from 'naive-ui'
import { computed, ref } from 'vue'

/** What all later texts must obey is the author's own, so its text can be changed. `shown` answers none while closed. */
export function useConstraintForm(shown: () => KnowledgeDocument | undefined) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const form = ref({ content: '' })
  const constraint = computed(() => {
    const document = shown()
    return document && isProjectConstraint(document) ? document : undefined
  })
  const stored = () => store.knowledgeDocuments.find(({ id }) => id === constraint.value?.id)
  const { mayReplace } = followRecord(form, stored, ({ content }) => ({ content }))

  /** False while the author wants to go on. */
  async function save(): Promise<boolean> {
    const { content } = form.value
    if (!content.trim()) return !message.warning('请先填写约束内容，不再需要的约束可以删除')
    if (!(await mayReplace(confirm))) return false
    const held = stored() ?? constraint.value
    if (!held) return false
    // A summary of its own tells why there is the constraint.
    const summary = held.content.startsWith(held.summary) ? '' : held.summary
    store.upsertProjectConstraint({ ...held, content, summary }, held.projectId)
    message.success(`${held.title} 已保存`)
    return true
  }

  return { form, constraint, save }
}

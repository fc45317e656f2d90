import type { Question } from '@renderer/design/confirm'
import { refuse } from '@renderer/design/refusal'
import { followRecord } from '@renderer/workbench/cards/follow-record'
import type { AssetRecord } from '@shared/assets/kinds'
import type { ImageOwner } from '@shared/images/types'
import { computed, onScopeDispose, proxyRefs, type Ref, ref, shallowRef, watch } from 'vue'
import { type AssetKit, isSameOwner } from './kit'

interface EditorRules<Entity, Form> {
  find(id: string): Entity | undefined
  /** A form of its own lists, for the record or a new one. It holds no image list: that is read from the store. */
  formOf(record?: Entity): Form
  create(form: Form): string
  /** The record that stands already where the author is about to make this one, and how he knows that place. */
  findTwin?(form: Form): { id: string; place: string } | undefined
  update(id: string, form: Form): void
  /** Why the form cannot be saved yet. */
  problem?(form: Form): string | undefined
  /** Fills what a record needs besides its name, when an upload creates it. */
  completeDraft?(form: Form): void
}

/** What the kit needs of an editor, whatever its form. */
export type AssetEditor = Omit<ReturnType<typeof useAssetEditor<AssetRecord, { name: string }>>, 'form'>

export function useAssetEditor<Entity extends AssetRecord, Form extends { name: string }>(
  kit: AssetKit,
  rules: EditorRules<Entity, Form>,
) {
  const { store, message, kind } = kit
  const visible = ref(false)
  const form = ref(rules.formOf()) as Ref<Form>
  /** Absent while the form holds a record that does not exist yet. */
  const owner = shallowRef<ImageOwner>()
  /** Rises whenever the editor opens, so that a late answer can tell that it was meant for another form. */
  const session = ref(0)
  const saves = ref(0)
  const record = computed(() => owner.value && rules.find(owner.value.entityId))

  function markSeen(): void {
    if (owner.value && kit.wording.isSeenInEditor)
      store.clearWorkspaceImageUnread(owner.value.projectId, kind.entityType, owner.value.entityId)
  }

  function show(shown?: Entity): void {
    form.value = rules.formOf(shown)
    owner.value = shown && kit.ownerOf(shown.id)
    session.value++
    visible.value = true
  }

  function open(id: string): void {
    const found = rules.find(id)
    if (found) show(found)
  }

  const close = () => void (visible.value = false)
  onScopeDispose(close)
  watch(() => store.selectedProjectId, close, { flush: 'sync' })
  watch(visible, markSeen)
  const followed = followRecord(form, () => (visible.value ? record.value : undefined), rules.formOf)

  /** Writes the form without a word, and creates its record when there is none. */
  function write(): ImageOwner {
    const held = record.value
    // A record that went while its form was open is made again: what was typed must not be lost.
    if (held) rules.update(held.id, form.value)
    else owner.value = kit.ownerOf(rules.create(form.value))
    saves.value++
    return kit.ownerOf(record.value?.id ?? '')
  }

  const confirm = (question: Question) => kit.confirm({ ...question, danger: false })

  /** What stands already is never written over by a new form: the author opens it as it is, or goes on with his own. */
  async function mayCreate(): Promise<boolean> {
    const twin = record.value ? undefined : rules.findTwin?.(form.value)
    if (!twin) return true
    const opensTwin = await confirm({
      title: `已有同一${kit.label}`,
      content: `${twin.place}里已有“${form.value.name.trim()}”，状态也相同。打开它会放下这里填写的内容；要另建一个，请返回修改名称、族组或状态。`,
      positiveText: `打开已有${kit.label}`,
      negativeText: '返回修改',
    })
    if (opensTwin) open(twin.id)
    return false
  }

  /**
   * Writes the form, which stays open. Where somebody else has written the same texts, or has made the same record, the
   * author is asked first, and nothing is answered when he goes back. `complete` changes the form once it may be written.
   */
  async function save(complete = () => {}): Promise<ImageOwner | undefined> {
    const opened = session.value
    if (!(await followed.mayReplace(confirm)) || !(await mayCreate())) return undefined
    if (!visible.value || session.value !== opened) return undefined
    complete()
    return write()
  }

  /** The record that images and voices go to. A new one is created first, and the author is told. */
  async function ensureRecord(draftMessage: string): Promise<ImageOwner | undefined> {
    if (record.value) return kit.ownerOf(record.value.id)
    const created = await save()
    if (created) message.success(draftMessage)
    return created
  }

  async function ensureRecordForUpload(fileName: string): Promise<ImageOwner | undefined> {
    const [draft, typed] = [form.value, { ...form.value }]
    if (!record.value) {
      if (!draft.name.trim()) draft.name = fileName.replace(/\.[^.]*$/, '').trim() || `新${kit.label}`
      rules.completeDraft?.(draft)
    }
    const owner = await ensureRecord(`已先创建${kit.label}草稿，图片会上传后自动保存`)
    if (!owner) Object.assign(draft, typed)
    return owner
  }

  /** Running uploads need not be waited for: they go to the record, not to the form. */
  async function submit(): Promise<void> {
    if (!visible.value) return
    const problem = rules.problem?.(form.value)
    if (problem) return refuse(message, problem)
    const isNew = !record.value
    const saved = await save()
    if (!saved) return
    message.success(isNew ? kit.wording.created : kit.wording.updated)
    if (isNew) store.setAssistantFocusTarget(kit.panel, saved.entityId)
    close()
  }

  return proxyRefs({
    visible,
    form,
    owner,
    session,
    saves,
    record,
    id: computed(() => record.value?.id ?? ''),
    name: computed(() => form.value.name.trim()),
    /** Whether the form may be touched for this entity. */
    shows: (entity: ImageOwner) => visible.value && isSameOwner(owner.value, entity),
    open,
    create: () => show(),
    close,
    save,
    submit,
    ensureRecord,
    ensureRecordForUpload,
  })
}

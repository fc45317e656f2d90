/*
 * Works out what becomes of a reviewed task's candidates: which are taken, onto which card, and
 * when a change may be sent. Task, ticks and the blocked flag are shared with the reading passed
 * in, while page and card choices live here. Ticks and choices feed the plan, whose reuse map
 * exists only if every choice can be followed, and approval depends on that map. Cancelling, or
 * finishing without ticks, asks first when candidates would be lost.
 */
import type { Confirm } from '@renderer/design/confirm'
import { MAX_CO_READING_ITEMS } from '@shared/co-reading/limits'
import { type CoReadingAsset, type CoReadingCandidate, canRetryCoReading } from '@shared/co-reading/types'
import { computed, ref, watch } from 'vue'
import type { CoReading } from './use-co-reading'
import { isActive } from './waiting'

/** Which ticked candidates go onto cards that exist. One choice that cannot be followed withholds them all. */
function resolveReviewReuse(
  candidates: readonly CoReadingCandidate[],
  selected: readonly string[],
  choices: Readonly<Record<string, string>>,
  assets: readonly CoReadingAsset[],
): { invalidIds: Set<string>; reuse?: Record<string, string> } {
  const ticked = new Set(selected)
  const invalidIds = new Set<string>()
  const reuse: Record<string, string> = {}
  for (const { id, kind } of candidates) {
    // Choices of unticked candidates are ignored, so a stale one cannot block the approval.
    const choice = ticked.has(id) && choices[id]
    if (!choice) continue
    // The card must be of the candidate's own kind: a character cannot go onto a prop's card, even
    // if the id exists.
    if (assets.some((asset) => asset.id === choice && asset.kind === kind)) reuse[id] = choice
    else invalidIds.add(id)
  }
  return invalidIds.size ? { invalidIds } : { invalidIds, reuse }
}

const PAGE_SIZE = 20
export const NEW_CARD = ''

/** Which candidates of the selected task the author wants, and where each of them goes. */
export function useReviewChoices(
  { task, checked, isBlocked, send }: CoReading,
  projectId: () => string,
  confirm: Confirm,
  /** By id, what tells a card from its namesakes. */
  names: () => ReadonlyMap<string, string>,
) {
  const page = ref(1)
  /** Candidate id to the id of the card that it is written onto. */
  const choices = ref<Record<string, string>>({})

  // Empty outside of review, so a running task shows no pages and can be cancelled without a
  // question.
  const candidates = computed(() => (task.value?.status === 'review' && task.value.candidates) || [])
  const assets = computed(() => task.value?.existingAssets ?? [])
  const plan = computed(() => resolveReviewReuse(candidates.value, checked.value, choices.value, assets.value))
  // Pages count from 1: page 2 takes the indices 20 to 39.
  const shown = computed(() => candidates.value.slice((page.value - 1) * PAGE_SIZE, page.value * PAGE_SIZE))
  const isFull = computed(() => checked.value.length >= MAX_CO_READING_ITEMS)

  // Another task, or a new receipt on the same one, starts the review afresh, as old choices may
  // not fit it.
  watch(
    () => [task.value?.id, task.value?.receipt?.operationId],
    () => {
      page.value = 1
      choices.value = {}
    },
  )
  // Unticking a candidate also forgets its card. This watcher notices a replaced array, not a
  // changed one, so ticks have to be assigned anew, as `toggle` does, and not pushed.
  watch(checked, (ids) => {
    const kept = Object.entries(choices.value).filter(([id]) => ids.includes(id))
    if (kept.length < Object.keys(choices.value).length) choices.value = Object.fromEntries(kept)
  })

  function toggle(id: string, isChecked: boolean): void {
    // Taking the id out first keeps it from appearing twice, and lets a ticked one be ticked again
    // at the limit.
    const others = checked.value.filter((one) => one !== id)
    if (!isChecked) checked.value = others
    else if (others.length < MAX_CO_READING_ITEMS) checked.value = [...others, id]
  }

  function optionsOf({ id, kind }: CoReadingCandidate) {
    const cards = assets.value.filter((asset) => asset.kind === kind)
    const choice = choices.value[id]
    // A chosen card that has vanished stays as a disabled option, so the author can see why the
    // plan is invalid.
    const isGone = choice && !cards.some((asset) => asset.id === choice)
    return [
      { value: NEW_CARD, label: '新建独立卡' },
      ...cards.map((asset) => ({ value: asset.id, label: `复用该卡 · ${names().get(asset.id) ?? asset.name}` })),
      ...(isGone ? [{ value: choice, label: '原复用卡已不可用，请重新选择', disabled: true }] : []),
    ]
  }

  const hasNamesake = ({ kind, name }: CoReadingCandidate) =>
    assets.value.some((asset) => asset.kind === kind && asset.name.trim() === name.trim())

  /** A candidate with a card of its name would be doubled, so somebody has to look at it. */
  const choosable = computed(() =>
    candidates.value.filter((candidate) => !hasNamesake(candidate)).slice(0, MAX_CO_READING_ITEMS),
  )
  // Also true when nothing is choosable, in which case `toggleAll` clears the ticks.
  const hasAll = computed(() => choosable.value.every(({ id }) => checked.value.includes(id)))
  /** Those that the author has ticked by himself stay, with their cards. */
  function toggleAll(): void {
    // Existing ticks come first, so the limit cuts off newly added ones.
    const all = new Set([...checked.value, ...choosable.value.map(({ id }) => id)])
    checked.value = hasAll.value ? [] : [...all].slice(0, MAX_CO_READING_ITEMS)
  }

  const canApprove = computed(() => !isBlocked.value && task.value?.status === 'review' && !!plan.value.reuse)
  const canCancel = computed(() => !isBlocked.value && (isActive(task.value) || task.value?.status === 'review'))
  const canRetry = computed(() => !isBlocked.value && !!task.value && canRetryCoReading(task.value))

  // Each call makes a new operation id. Repeating an unanswered change therefore needs the same
  // mutation object, since `send` refuses a different id.
  const onTask = () => ({
    projectId: projectId(),
    taskId: task.value?.id ?? '',
    operationId: crypto.randomUUID(),
  })

  /** They were paid for, and nothing brings them back. Whoever takes some of them has decided about the others. */
  async function mayDropAll(action: string): Promise<boolean> {
    const count = candidates.value.length
    const question = {
      title: `${action}？`,
      content: `还有 ${count} 个候选没有入库，会一起丢弃。要再找出它们，得重新共读、重新付费。`,
      positiveText: `丢弃并${action}`,
      negativeText: '返回',
      danger: true,
    }
    return count === 0 || confirm(question)
  }

  async function cancel(): Promise<void> {
    // Built before the question, so a yes applies to the task that was shown when it was asked.
    const mutation = { ...onTask(), action: 'cancel' as const }
    if (canCancel.value && (await mayDropAll('取消任务'))) await send(mutation)
  }

  async function approve(finalize: boolean): Promise<void> {
    const { reuse } = plan.value
    const known = new Set(candidates.value.map(({ id }) => id))
    // Leaves out ticks whose candidate is no longer in the task.
    const candidateIds = checked.value.filter((id) => known.has(id))
    // Without `finalize`, at least one candidate is needed; with it, an empty approval may end the
    // review.
    if (!canApprove.value || !reuse || !(finalize || candidateIds.length)) return
    const mutation = { ...onTask(), action: 'approve' as const, candidateIds, reuse, finalize }
    if (candidateIds.length > 0 || (await mayDropAll('结束审核'))) await send(mutation)
  }

  return {
    ...{ page, choices, candidates, shown, plan, isFull, toggle, optionsOf, hasNamesake },
    ...{ choosable, hasAll, toggleAll },
    ...{ canApprove, canCancel, canRetry, approve, cancel },
    pageCount: computed(() => Math.max(1, Math.ceil(candidates.value.length / PAGE_SIZE))),
    retry: async () => void (canRetry.value && (await send({ ...onTask(), action: 'retry' }))),
  }
}

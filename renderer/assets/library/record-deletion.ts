import { describeOpenOrders } from '@renderer/ai/open-orders'
import { allImagesOf } from '@shared/assets/kinds'
import { recordNames } from '@shared/assets/record-names'
import { batchTaskKeyPrefix } from '@shared/assets/task-keys'
import type { AssetKit } from '../kit'

export interface DeletionRules {
  remove(ids: string[]): unknown
  /** What other records lose with these, as a sentence for the question, or ''. */
  lossesWith?(ids: readonly string[]): string
  /** For the kinds whose descriptions can be cleared. `clear` answers how many records it found. */
  descriptions?: { isBeingWritten(id: string): boolean; clear(ids: string[]): number }
}

const NAMED_RECORDS = 4

export function useRecordDeletion(kit: AssetKit, rules: DeletionRules, onDone: () => void) {
  const { label, wording, message } = kit

  function existing(ids: Iterable<string>) {
    const asked = new Set(ids)
    const records = [...recordNames(kit.records(), kit.store)].filter(([id]) => asked.has(id))
    return {
      ids: records.map(([id]) => id),
      names: records.map(([, name]) => name),
      count: `${records.length} 个${label}`,
    }
  }

  function imagesOf(ids: readonly string[]): string {
    const images = new Set(kit.records().flatMap((record) => (ids.includes(record.id) ? allImagesOf(record) : [])))
    return images.size > 0 ? `${images.size} 张图片会一起删除。` : ''
  }

  function caveats(asked: readonly string[]): string {
    const { ids, names } = existing(asked)
    const records = ids.map((id, at) => ({ id, name: names[at] ?? '' }))
    return describeOpenOrders(kit.store, records) + imagesOf(ids) + (rules.lossesWith?.(asked) ?? '')
  }

  async function confirmDelete(id: string): Promise<void> {
    const [name] = existing([id]).names
    const { deleteOne } = wording
    if (name === undefined) return
    const content = caveats([id]) + deleteOne.content(name)
    if (!(await kit.confirm({ ...deleteOne, content }))) return
    rules.remove([id])
    message.success(`${label}已删除`)
  }

  async function confirmDeleteMany(asked: Iterable<string>, isAll = false): Promise<void> {
    const { ids, names, count } = existing(asked)
    if (ids.length === 0) return void message.info(`请先选择要删除的${label}`)
    const preview = names
      .slice(0, NAMED_RECORDS)
      .map((name) => `“${name}”`)
      .join('、')
    const remainder = names.length > NAMED_RECORDS ? `等 ${count}` : ''
    const question = isAll
      ? {
          title: `确认清空${wording.title}`,
          content: `将删除全部 ${count}${wording.goesWithAll}；删除后无法恢复。`,
          positiveText: `确认清空 ${count}`,
        }
      : {
          title: `确认删除 ${count}`,
          content: `确定删除 ${preview}${remainder}吗？${wording.goesWithSome}删除后无法恢复。`,
          positiveText: `确认删除 ${count}`,
        }
    if (!(await kit.confirm({ ...question, content: caveats(ids) + question.content }))) return
    rules.remove(ids)
    onDone()
    message.success(isAll ? `已清空${wording.title}，共删除 ${count}` : `已删除 ${count}`)
  }

  async function confirmClearDescriptions(asked: Iterable<string>, isAll = false): Promise<void> {
    const [{ descriptions }, { clearing }] = [rules, wording]
    if (!descriptions || !clearing) return
    const { ids, count } = existing(asked)
    if (ids.length === 0) return void message.info(`请先选择要清空描述的${label}`)
    const isBusy = () =>
      kit.store.isAiTaskRunningWithPrefix(batchTaskKeyPrefix(kit.kind)) || ids.some(descriptions.isBeingWritten)
    if (isBusy()) return void message.warning(clearing.busy)
    const isConfirmed = await kit.confirm({
      title: isAll ? `确认清空全部${label}描述` : `确认清空 ${count}的描述`,
      content: `将清空${isAll ? '当前项目全部' : '选中的'} ${count}的${clearing.scope}；清空后无法恢复。`,
      positiveText: `确认清空 ${count}的描述`,
      refusal: () => (isBusy() ? clearing.busy : undefined),
    })
    if (!isConfirmed) return
    const cleared = descriptions.clear(ids)
    onDone()
    message.success(`已清空 ${cleared} 个${label}的视觉描述`)
  }

  return {
    canClearDescriptions: rules.descriptions !== undefined,
    confirmDelete,
    confirmDeleteMany,
    confirmClearDescriptions,
  }
}

// What stands of the text as it is: the dialog tells why a batch need not make it again, and the batch asks at its turn.
import { findUnrenewed } from '@renderer/ai/unrenewed'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { orderOf } from '@shared/storyboard/split-target'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import { isSameValue } from '@shared/values'

export const OF_EQUAL_ORDER = '剧本和设置都没变'
export const OF_OTHER_SETTINGS = '剧本没变、设置不同'

export function compareWithOrder(ordered: Partial<ChapterParallelDocument>) {
  const order = orderOf(ordered)
  const orderMark = fnv1aBase36(JSON.stringify(order))
  const isUnrenewed = findUnrenewed()
  /** Whoever goes back to the settings before does not want what he has stopped. */
  const markOf = ({ id, updatedAt }: ChapterParallelDocument) => [id, `${updatedAt} ${orderMark}`] as const

  /** Empty where just this order was to make it anew and has not. */
  function reasonOf(made: ChapterParallelDocument): string {
    if (isUnrenewed(...markOf(made))) return ''
    return isSameValue(orderOf(made), order) ? OF_EQUAL_ORDER : OF_OTHER_SETTINGS
  }
  return { markOf, reasonOf }
}

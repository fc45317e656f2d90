import { useConfirm } from '@renderer/design/confirm'
import type { AdaptationStage } from '@shared/adaptation/run-types'
import { isOneOf } from '@shared/values'

/** Another lead has put edited stages out of date, too. */
export const isStageEdited = ({ status }: AdaptationStage) => isOneOf(status, ['edited', 'stale'])

/** For orders whose answer takes the place of a record. Only one that was worked on is asked about. */
export function useAskToReplace() {
  const confirm = useConfirm()
  return async (order: string, isWorkedOn: boolean, loss: string): Promise<boolean> =>
    !isWorkedOn ||
    confirm({
      title: order,
      content: `${loss}，改过的文字不能恢复，而且会再次计费。`,
      positiveText: order,
      danger: true,
    })
}

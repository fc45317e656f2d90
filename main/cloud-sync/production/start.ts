import type { CloudSyncContext } from '../context'
import { registerBoardChannel } from './board-channel'
import { createProductionDesk } from './desk'
import { registerLeaseChannels } from './lease-channels'
import { registerReviewChannels } from './review-channels'
import { registerRevisionChannels } from './revision-channels'
import { registerWorkItemChannels } from './work-item-channels'

/** The production board of short dramas: the team's, or for a project without a team this machine's own. */
export function startTeamProduction(context: CloudSyncContext) {
  const desk = createProductionDesk(context)
  registerBoardChannel(desk)
  registerWorkItemChannels(desk)
  registerLeaseChannels(desk)
  registerRevisionChannels(desk)
  registerReviewChannels(desk)
  context.workspace.steps.add('team-production', {
    closeForDeletion: ({ projectId }) => desk.managedLeases.releaseAll(projectId),
  })
  return { releaseLeases: () => desk.managedLeases.releaseAll() }
}

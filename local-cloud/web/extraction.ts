import { asText } from '@shared/values'
import type { WebBackend, WebFamily } from './backend'
import { createExtractionCheckpoints } from './extraction-checkpoints'

export function extractionFamily({ db, projectEnds }: WebBackend): WebFamily {
  const checkpoints = createExtractionCheckpoints(db)
  projectEnds.push(checkpoints.forgetProject)
  return {
    routes: [
      checkpoints.route,
      {
        method: 'GET',
        path: '/skills',
        handle: ({ request: { query }, relay }) => relay('getProjectSkillsContext', asText(query.get('projectId'))),
      },
    ],
    actions: { '/reviews': { saveAssetExtractionRun: checkpoints.save } },
  }
}

import { asText } from '@shared/values'
import type { WebBackend, WebFamily } from './backend'
import { coReadingRoutes } from './co-reading'
import { createExtractionCheckpoints } from './extraction-checkpoints'

export function extractionFamily(backend: WebBackend): WebFamily {
  const { db, projectEnds } = backend
  const checkpoints = createExtractionCheckpoints(db)
  projectEnds.push(checkpoints.forgetProject)
  return {
    routes: [
      checkpoints.route,
      ...coReadingRoutes(backend),
      {
        method: 'GET',
        path: '/skills',
        handle: ({ request: { query }, relay }) => relay('getProjectSkillsContext', asText(query.get('projectId'))),
      },
    ],
    actions: { '/reviews': { saveAssetExtractionRun: checkpoints.save } },
  }
}

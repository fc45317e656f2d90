/*
 * Joins the extraction checkpoints with the review and co-reading routes in one family. Runs are
 * read through a review route, saved through a '/reviews' action and forgotten when their project
 * ends.
 */
import type { WebBackend, WebFamily } from './backend'
import { coReadingRoutes } from './co-reading'
import { createExtractionCheckpoints } from './extraction-checkpoints'
import { reviewRoutes } from './reviews'

export function extractionFamily(backend: WebBackend): WebFamily {
  const { db, projectEnds } = backend
  const checkpoints = createExtractionCheckpoints(db)
  projectEnds.push(checkpoints.forgetProject)
  return {
    routes: [...reviewRoutes({ 'asset-extraction-run': checkpoints.read }), ...coReadingRoutes(backend)],
    actions: { '/reviews': { saveAssetExtractionRun: checkpoints.save } },
  }
}

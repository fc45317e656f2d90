import { serveWorker } from '@main/support/workers'
import { projectLocalAssetOperations } from './operations'

serveWorker(projectLocalAssetOperations)

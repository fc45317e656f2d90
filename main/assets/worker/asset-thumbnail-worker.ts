import { workerData } from 'node:worker_threads'
import { serveWorker } from '@main/support/workers'
import sharp from 'sharp'
import { createImageWorkerOperations } from './operations'

sharp.concurrency(1)
// The library remembers files by their names, and a picture can be written again under the name that it had.
sharp.cache(false)

serveWorker(createImageWorkerOperations(workerData))

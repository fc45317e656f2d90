import { createExtractionWorkerHandler } from './handler'

const handle = createExtractionWorkerHandler()

self.onmessage = ({ data: { id, ...request } }) => self.postMessage({ id, ...handle(request) })

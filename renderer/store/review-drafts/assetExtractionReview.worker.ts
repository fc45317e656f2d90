import { createReviewDatabase } from './database'

const serve = createReviewDatabase(indexedDB)

self.onmessage = async ({ data }) => self.postMessage(await serve(data))

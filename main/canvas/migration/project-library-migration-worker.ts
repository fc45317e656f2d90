import { parentPort, workerData } from 'node:worker_threads'
import { asRecord, asText, errorMessage } from '@shared/values'
import { migrateLegacyProjectLibraries } from './migrate'
import type { MigrationReply } from './run'

async function migrate(): Promise<MigrationReply> {
  const { dataRoot, projectId } = asRecord(workerData)
  try {
    return { success: true, result: await migrateLegacyProjectLibraries(asText(dataRoot), asText(projectId)) }
  } catch (error) {
    return { success: false, error: errorMessage(error) }
  }
}

const port = parentPort
if (!port) throw new Error('砚舟画布 画布迁移 Worker 缺少 parent port')
port.postMessage(await migrate())

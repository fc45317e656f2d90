// The local cloud by itself: [--data-dir <directory>] [--port <number>]. Its first line of output ends with its address.
// Without a directory it serves the studio's own data.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { chooseUserDataPlace } from '@main/app/user-data'
import { errorMessage, finiteNumber } from '@shared/values'
import { AlreadyRunningError } from './listen'
import { mediaUpstreamFromEnvironment } from './media-model'
import { startLocalCloud } from './start'
import { upstreamFromEnvironment } from './writing/upstream'

async function main(): Promise<void> {
  const { values } = parseArgs({ options: { 'data-dir': { type: 'string' }, port: { type: 'string' } } })
  const cloud = await startLocalCloud({
    dataDir: values['data-dir'] ?? join(chooseUserDataPlace().userDataDir, 'local-cloud'),
    port: finiteNumber(values.port),
    upstream: upstreamFromEnvironment(process.env),
    imageUpstream: mediaUpstreamFromEnvironment(process.env, 'IMAGE'),
    speechUpstream: mediaUpstreamFromEnvironment(process.env, 'SPEECH'),
    videoUpstream: mediaUpstreamFromEnvironment(process.env, 'VIDEO'),
    filmUpstream: mediaUpstreamFromEnvironment(process.env, 'VIDEOGEN'),
    configToken: process.env.PLOTVANE_DESKTOP_CONFIG_TOKEN?.trim(),
    record: false,
  })
  console.log(`本地云已启动：${cloud.url}`)
  for (const event of ['SIGINT', 'SIGTERM', 'disconnect'])
    process.once(event, () => cloud.stop().then(() => process.exit()))
}

main().catch((error: unknown) => {
  if (error instanceof AlreadyRunningError) return console.log(error.message)
  console.error(`本地云启动失败：${errorMessage(error)}`)
  process.exitCode = 1
})

// The local cloud by itself: [--data-dir <directory>] [--port <number>] [--open]. Its first line of output ends with its
// address, the second with that of the browser edition, which `--open` shows in the author's browser. Without a directory
// it serves the studio's own data.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { createSystemShell } from '@desktop/system/shell'
import { quitOnSignals } from '@main/app/process-guards'
import { chooseUserDataPlace } from '@main/app/user-data'
import { passingWebAddress, webAddress } from '@main/support/local-cloud-key'
import { errorMessage, finiteNumber } from '@shared/values'
import { withStorageAdvice } from '@shared/workspace/storage-error'
import { AlreadyRunningError } from './listen'
import { mediaUpstreamFromEnvironment } from './media-model'
import { startLocalCloud } from './start'
import { upstreamFromEnvironment } from './writing/upstream'

const { values } = parseArgs({
  options: { 'data-dir': { type: 'string' }, port: { type: 'string' }, open: { type: 'boolean' } },
})

async function showWebEdition(cloudUrl: string): Promise<void> {
  console.log(`网页版：${webAddress(cloudUrl)}`)
  const hasDisplay = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
  if (!values.open || !hasDisplay) return
  await createSystemShell()
    .openExternal(passingWebAddress(cloudUrl))
    .catch(() => console.log('没有找到默认浏览器，请自行打开上面的地址。'))
}

async function main(): Promise<void> {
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
  quitOnSignals(() => cloud.finish().then(() => process.exit()))
  await showWebEdition(cloud.url)
}

main().catch((error: unknown) => {
  if (error instanceof AlreadyRunningError) {
    console.log(error.message)
    return showWebEdition(error.url)
  }
  console.error(`本地云启动失败：${withStorageAdvice(errorMessage(error))}`)
  process.exitCode = 1
})

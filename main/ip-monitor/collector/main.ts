// The entry of the collector's process: a program for the command line, without the studio.
import { startDesktopServices } from '@main/app/start-desktop'
import { chooseUserDataPlace } from '@main/app/user-data'
import { errorMessage } from '@shared/values'
import { ipMonitorSources } from '../sources'
import { collectIpList } from './collect'

async function run(): Promise<void> {
  const { argv, env } = process
  await collectIpList(argv.slice(2), {
    sources: ipMonitorSources(env),
    userDataDir: chooseUserDataPlace().userDataDir,
    openDesktop: (root) => startDesktopServices(root, env),
    print: console.log,
    warn: console.warn,
  })
}

run().then(
  () => process.exit(0),
  (error) => {
    console.error(errorMessage(error, '采集失败'))
    process.exit(1)
  },
)

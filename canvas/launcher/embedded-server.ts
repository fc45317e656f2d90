// Started by the host with the paths of the component's parts. It runs the backend and ends with the host.
import { pathToFileURL } from 'node:url'
import { endWithParent } from './parent'

endWithParent()

const args = process.argv.slice(2)
const serverEntry = args.find((arg) => arg.startsWith('--server-entry='))?.slice('--server-entry='.length)
if (!serverEntry) throw new Error('砚舟画布 没有收到 --server-entry')
const { runBackend } = await import(pathToFileURL(serverEntry).href)
await runBackend(args)

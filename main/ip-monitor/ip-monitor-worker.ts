// The only thread that opens the monitor's database.
import { join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import type { IpParentMessage, IpWorkerData, IpWorkerMessage } from './messages'
import { openIpMonitorStore } from './store/store'
import { createIpMonitor } from './worker/monitor'

const post = (message: IpWorkerMessage) => parentPort?.postMessage(message)
const data: IpWorkerData = workerData

function open() {
  try {
    return openIpMonitorStore(join(data.root, 'data', IP_MONITOR_DATABASE))
  } catch (error) {
    throw new Error('IP 监控数据库初始化失败，请检查本机存储权限', { cause: error })
  }
}

const monitor = createIpMonitor({ ...data, store: open(), post })
parentPort?.on('message', (message: IpParentMessage) => void monitor.handle(message))
post({ type: 'ready' })

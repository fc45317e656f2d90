import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

const MARKER_FILE = '.ip-monitor-collector'
const MARKER = 'ip-monitor-collector-v1\n'

/** Makes the folder, or takes one that a collector has made. Any other is left untouched. */
export async function openCollectorFolder(root: string): Promise<void> {
  const marker = join(root, MARKER_FILE)
  // Answers nothing when the folder is there already.
  if (await mkdir(root, { recursive: true, mode: 0o700 })) {
    await writeFile(marker, MARKER, { flag: 'wx', mode: 0o600 })
  } else if ((await readFile(marker, 'utf8').catch(() => undefined)) !== MARKER) {
    throw new Error('采集目录必须是新目录或已有的专用采集目录，拒绝打开普通用户资料库')
  }
}

import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createNewFile } from '@main/support/new-file'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { getErrorMessage } from '@shared/logging/error-message'

const DOWNLOAD_TIMEOUT_MS = 10 * 60_000
const MAX_ERROR_OUTPUT = 8000

async function sha512Of(file: string, signal: AbortSignal): Promise<string> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(file), hash, { signal })
  return hash.digest('base64')
}

/** Writes the archive, from the first address that has the right one. */
export async function downloadVerifiedArtifact(
  { urls, sha512Base64 }: { urls: readonly string[]; sha512Base64: string },
  archivePath: string,
  stopped?: AbortSignal,
): Promise<void> {
  async function receive(url: string, signal: AbortSignal): Promise<void> {
    const response = await fetch(url, { signal, headers: { 'Cache-Control': 'no-cache' } })
    if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
    await pipeline(Readable.fromWeb(response.body), await createNewFile(archivePath, { mode: 0o600 }), { signal })
    if ((await sha512Of(archivePath, signal)) !== sha512Base64) throw new Error('SHA-512 完整性校验失败')
  }

  let failure: unknown
  for (const url of urls) {
    try {
      return await withTimeoutSignal(DOWNLOAD_TIMEOUT_MS, '下载超时', (signal) => receive(url, signal), stopped)
    } catch (error) {
      failure = error
      await rm(archivePath, { force: true }).catch(() => {})
      stopped?.throwIfAborted()
    }
  }
  throw new Error(`Codex Runtime 下载失败：${getErrorMessage(failure, '没有可用下载源')}`)
}

/** Unpacks with the system's own tar. */
export function extractTgz(archivePath: string, destination: string): Promise<void> {
  const isWindows = process.platform === 'win32'
  const tar = isWindows ? join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'tar.exe') : 'tar'
  return new Promise((resolve, reject) => {
    const child = spawn(tar, ['-xzf', archivePath, '-C', destination], {
      windowsHide: true,
      stdio: ['ignore', 'ignore', 'pipe'],
    })
    let output = ''
    child.stderr.setEncoding('utf8').on('data', (chunk) => {
      output = (output + chunk).slice(-MAX_ERROR_OUTPUT)
    })
    child.once('error', reject)
    child.once('close', (code) => {
      if (code === 0) resolve()
      else reject(new Error(`解压 Codex Runtime 失败（code=${code}）：${output.trim()}`))
    })
  })
}

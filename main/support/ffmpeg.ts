import { spawn } from 'node:child_process'
import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { basename, delimiter, resolve } from 'node:path'

const KEPT_ERROR_CHARACTERS = 16_000
const SHOWN_ERROR_CHARACTERS = 300

export interface FfmpegTools {
  ffmpeg: string
  ffprobe: string
}

/**
 * The tools as full paths. A bare name is looked up on the search path, anew each time, so that an installation needs
 * no restart.
 */
export async function findFfmpegTools(
  env: NodeJS.ProcessEnv,
  named: FfmpegTools = { ffmpeg: 'ffmpeg', ffprobe: 'ffprobe' },
): Promise<FfmpegTools> {
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean)
  const ending = process.platform === 'win32' ? '.exe' : ''

  async function find(tool: string): Promise<string> {
    const isBareName = basename(tool) === tool
    const file = tool.endsWith(ending) ? tool : tool + ending
    for (const path of isBareName ? folders.map((folder) => resolve(folder, file)) : [tool]) {
      const isUsable = await access(path, constants.X_OK).then(
        () => true,
        () => false,
      )
      if (isUsable) return path
    }
    throw new Error('未找到 ffmpeg，请先安装后重试')
  }
  return { ffmpeg: await find(named.ffmpeg), ffprobe: await find(named.ffprobe) }
}

/** A file that only poses as a picture or video, such as a playlist, must not make ffmpeg open anything else. */
export const onlyAs = (demuxers: string[]) => ['-protocol_whitelist', 'file', '-format_whitelist', demuxers.join(',')]

export function userFacingFfmpegError(output: string, exitCode: number | null): Error {
  const cause = output.trim().split(/\r?\n/).at(-1)?.slice(0, SHOWN_ERROR_CHARACTERS)
  return new Error(`ffmpeg 处理失败（退出码 ${exitCode ?? '未知'}）${cause ? `：${cause}` : ''}`)
}

/** Settles only when the process has ended, so that its folder can be removed. */
export function runFfmpeg(
  ffmpeg: string,
  args: string[],
  options: { cwd: string; timeoutMs?: number; timeoutMessage: string },
): Promise<void> {
  return new Promise((succeed, fail) => {
    const { cwd, timeoutMs: timeout, timeoutMessage } = options
    const child = spawn(ffmpeg, args, { cwd, windowsHide: true, stdio: ['ignore', 'ignore', 'pipe'] })
    const timer = timeout ? setTimeout(() => child.kill('SIGKILL'), timeout) : undefined
    let output = ''
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      output = (output + chunk).slice(-KEPT_ERROR_CHARACTERS)
    })
    child.once('error', fail).once('close', (code) => {
      clearTimeout(timer)
      if (code === 0) succeed()
      else fail(child.killed ? new Error(timeoutMessage) : userFacingFfmpegError(output, code))
    })
  })
}

import { realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { VqCanvasPaths } from '@main/canvas/component/layout'
import { asRecord, asText, errorMessage, type UnknownRecord } from '@shared/values'
import { planALocalPaths } from '../inputs'
import type { PlanAExecutorContext, PlanAExecutorResult } from '../types'
import { downloadPlanALocalOutput } from './output-file'
import { runAsyncPlanAProcess } from './process'

const RUN_TIMEOUT_MS = 10 * 60_000
const LIBTV_ID = /^[a-z\d][\w-]{0,95}$/i

/** It becomes an argument of a program. */
export function planALibTvId(value: unknown): string {
  const id = asText(value)
  if (!LIBTV_ID.test(id)) throw new Error('LibTV project or node ID is missing or invalid')
  return id
}

/** The address of a node's output, provided that it lies at the service. */
export function libTvOutputUrl(data: unknown, domains: string[]): URL {
  const { url } = asRecord(data)
  const text = asText(Array.isArray(url) ? url[0] : url)
  const address = URL.canParse(text) ? new URL(text) : undefined
  const isOfService = domains.some((domain) => `.${address?.hostname}`.endsWith(`.${domain}`))
  if (address?.protocol === 'https:' && isOfService && !address.username && !address.password && !address.port) {
    return address
  }
  throw new Error('LibTV returned an unrecognized media URL')
}

export interface LibTvExecutorOptions {
  canvas: Pick<VqCanvasPaths, 'libtvCli' | 'data'>
  env: NodeJS.ProcessEnv
  outputsFolder: string
  home?: string
  fetch?: typeof fetch
}

/** Runs one node of a LibTV project with the program that the author has installed, on the author's own login there. */
export function createLibTvExecutor(options: LibTvExecutorOptions) {
  const { canvas, env, home = homedir() } = options
  /** Outputs are fetched from these only. */
  const domains = (env.PLOTVANE_LIBTV_DOMAINS ?? '')
    .split(',')
    .map((domain) => domain.trim().toLowerCase())
    .filter(Boolean)
  let program = ''

  async function findProgram(): Promise<string> {
    const name = process.platform === 'win32' ? 'libtv.exe' : 'libtv'
    for (const candidate of [canvas.libtvCli, join(home, '.libtv', name)].filter((path) => isAbsolute(path))) {
      const path = await realpath(candidate).catch(() => '')
      if (path && (await stat(path)).isFile()) return path
    }
    return ''
  }

  async function environment(): Promise<NodeJS.ProcessEnv> {
    const others = Object.entries(env).filter(([name]) => !/^libtv_/i.test(name))
    const login = join(canvas.data, 'private', 'tools', 'libtv-cli', 'auth')
    const hasLogin = await stat(login).then(
      (entry) => entry.isDirectory(),
      () => false,
    )
    return { ...Object.fromEntries(others), ...(hasLogin && { LIBTV_CONFIG_DIR: login }) }
  }

  return {
    /** Without a domain a run would be paid for and its output refused. */
    async hasInstalledPlanALibTv(): Promise<boolean> {
      program = domains.length ? await findProgram().catch(() => '') : ''
      return program !== ''
    },

    async runPlanALibTv({ inputPayload, signal: jobSignal }: PlanAExecutorContext): Promise<PlanAExecutorResult> {
      const projectId = planALibTvId(inputPayload.libTvProjectId)
      const nodeId = planALibTvId(inputPayload.libTvNodeId)
      const signal = AbortSignal.any([jobSignal, AbortSignal.timeout(RUN_TIMEOUT_MS)])
      const runOptions = { signal, timeout: RUN_TIMEOUT_MS, env: await environment() }
      const node = ['node', nodeId, '-p', projectId]

      async function readNode(failure: string): Promise<UnknownRecord> {
        const { stdout } = await runAsyncPlanAProcess(program, node, runOptions)
        const reply = asRecord(JSON.parse(stdout))
        if (reply.nodeKey !== nodeId) throw new Error(failure)
        return reply
      }

      await readNode('LibTV could not verify the selected node')
      if (planALocalPaths(inputPayload).length) {
        throw new Error('LibTV references must be connected in the selected LibTV node')
      }
      await runAsyncPlanAProcess(program, [...node, '--run'], runOptions)
      const { data } = await readNode('LibTV could not verify the generated output node')
      const address = libTvOutputUrl(data, domains)
      const upstreamTaskId = `${projectId}:${nodeId}`
      try {
        return { ...(await downloadPlanALocalOutput(address, { ...options, signal })), upstreamTaskId }
      } catch (error) {
        throw Object.assign(new Error(errorMessage(error), { cause: error }), { upstreamTaskId })
      }
    },
  }
}

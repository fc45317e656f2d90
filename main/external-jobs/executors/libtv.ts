import { realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { VqCanvasPaths } from '@main/canvas/component/layout'
import { delay } from '@shared/async/waits'
import { OUTPUT_WAITS } from '@shared/external-jobs/types'
import { asRecord, asText, errorMessage, finiteNumber, parseJson, type UnknownRecord } from '@shared/values'
import { planALocalPaths } from '../inputs'
import type { PlanAExecutorContext, PlanAExecutorResult, PlanAOrder } from '../types'
import { downloadPlanALocalOutput, isPassing } from './output-file'
import { runAsyncPlanAProcess } from './process'

const RUN_TIMEOUT_MS = 10 * 60_000
const QUERY_MS = 5000
const UNVERIFIED_OUTPUT = 'LibTV could not verify the generated output node'
const LIBTV_ID = /^[a-z\d][\w-]{0,95}$/i

/** It becomes an argument of a program. */
export function planALibTvId(value: unknown): string {
  const id = asText(value)
  if (!LIBTV_ID.test(id)) throw new Error('LibTV project or node ID is missing or invalid')
  return id
}

interface LibTvNode {
  projectId: string
  nodeId: string
}

/** A node before it runs. What it has in place of `output` afterwards has come of that run. */
interface LibTvRun extends LibTvNode {
  output: string
  startedAt: number
}

function readRun(trace: string | undefined): LibTvRun | undefined {
  if (!trace) return undefined
  const { projectId, nodeId, output, startedAt } = asRecord(parseJson(trace))
  return {
    projectId: planALibTvId(projectId),
    nodeId: planALibTvId(nodeId),
    output: asText(output),
    startedAt: finiteNumber(startedAt) ?? 0,
  }
}

function addressIn({ url }: UnknownRecord): string {
  return asText(Array.isArray(url) ? url[0] : url)
}

/** Tells one output of a node from the next. The rest of an address may be signed anew with each answer. */
function nameOfOutput(data: UnknownRecord): string {
  const address = addressIn(data)
  if (!URL.canParse(address)) return address
  const { pathname, searchParams } = new URL(address)
  return `${pathname} ${searchParams.get('filename') ?? ''}`
}

/** The address of a node's output, provided that it lies at the service. */
export function libTvOutputUrl(data: UnknownRecord, domains: string[]): URL {
  const text = addressIn(data)
  const address = URL.canParse(text) ? new URL(text) : undefined
  const isOfService = domains.some((domain) => `.${address?.hostname}`.endsWith(`.${domain}`))
  if (address?.protocol === 'https:' && isOfService && !address.username && !address.password && !address.port) {
    return address
  }
  throw new Error('LibTV returned an unrecognized media URL')
}

interface LibTvExecutorOptions {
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

  async function openNode({ projectId, nodeId }: LibTvNode, jobSignal: AbortSignal) {
    const signal = AbortSignal.any([jobSignal, AbortSignal.timeout(RUN_TIMEOUT_MS)])
    const runOptions = { signal, timeout: RUN_TIMEOUT_MS, env: await environment() }
    const node = ['node', nodeId, '-p', projectId]
    const upstreamTaskId = `${projectId}:${nodeId}`

    async function read(failure: string): Promise<UnknownRecord> {
      const { stdout } = await runAsyncPlanAProcess(program, node, runOptions)
      const { nodeKey, data } = asRecord(JSON.parse(stdout))
      if (nodeKey !== nodeId) throw new Error(failure)
      return asRecord(data)
    }

    return {
      read,
      run: () => runAsyncPlanAProcess(program, [...node, '--run'], runOptions),
      isReachable: () =>
        read(UNVERIFIED_OUTPUT).then(
          () => true,
          () => false,
        ),
      /** What a run that was cut off here has made there. Nothing when its time is over without an output. */
      async awaitOutput({ output, startedAt }: LibTvRun): Promise<UnknownRecord | undefined> {
        for (;;) {
          // A failure, as of the network, does not tell that there is nothing.
          const data = await read(UNVERIFIED_OUTPUT).catch(() => undefined)
          signal.throwIfAborted()
          const made = data && nameOfOutput(data)
          if (made && made !== output) return data
          if (data && Date.now() >= startedAt + RUN_TIMEOUT_MS) return undefined
          await delay(QUERY_MS, signal)
        }
      },
      async fetchOutput(data: UnknownRecord): Promise<PlanAExecutorResult> {
        const address = libTvOutputUrl(data, domains)
        try {
          return { ...(await downloadPlanALocalOutput(address, { ...options, signal })), upstreamTaskId }
        } catch (error) {
          const text = isPassing(error) ? `${OUTPUT_WAITS}: ${errorMessage(error)}` : errorMessage(error)
          throw Object.assign(new Error(text, { cause: error }), { upstreamTaskId })
        }
      },
    }
  }

  return {
    /** Without a domain a run would be paid for and its output refused. */
    async hasInstalledPlanALibTv(): Promise<boolean> {
      program = domains.length ? await findProgram().catch(() => '') : ''
      return program !== ''
    },

    async runPlanALibTv(context: PlanAExecutorContext): Promise<PlanAExecutorResult> {
      const { inputPayload, trace, leaveTrace } = context
      const projectId = planALibTvId(inputPayload.libTvProjectId)
      const nodeId = planALibTvId(inputPayload.libTvNodeId)
      const node = await openNode({ projectId, nodeId }, context.signal)
      const before = await node.read('LibTV could not verify the selected node')
      if (planALocalPaths(inputPayload).length) {
        throw new Error('LibTV references must be connected in the selected LibTV node')
      }
      const earlier = readRun(trace)
      const made = earlier && (await node.awaitOutput(earlier))
      if (made) return node.fetchOutput(made)
      const run: LibTvRun = { projectId, nodeId, output: nameOfOutput(before), startedAt: Date.now() }
      await leaveTrace(JSON.stringify(run))
      try {
        await node.run()
      } catch (error) {
        // Without a connection the program gives up, and the service goes on.
        const isRefused = context.signal.aborted || (await node.isReachable())
        const late = isRefused ? undefined : await node.awaitOutput(run).catch(() => undefined)
        if (!late) throw error
        return node.fetchOutput(late)
      }
      return node.fetchOutput(await node.read(UNVERIFIED_OUTPUT))
    },

    async collectPlanALibTv({ trace }: PlanAOrder, signal: AbortSignal): Promise<PlanAExecutorResult | undefined> {
      const run = readRun(trace)
      if (!run) return undefined
      const node = await openNode(run, signal)
      const made = await node.awaitOutput(run)
      return made && node.fetchOutput(made)
    },
  }
}

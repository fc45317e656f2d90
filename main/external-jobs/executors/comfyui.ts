import { randomUUID } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { extname, isAbsolute } from 'node:path'
import { IMAGE_FILE } from '@main/image-inventory/references'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { delay } from '@shared/async/waits'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { asList, asRecord, asText, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { jobOperationId, planALocalPaths } from '../inputs'
import type { PlanAExecutorContext, PlanAExecutorResult } from '../types'
import { downloadPlanALocalOutput } from './output-file'

const DEFAULT_ADDRESS = 'http://127.0.0.1:8188'
const MAX_WORKFLOW_BYTES = 1024 * 1024
const PROBE_TIMEOUT_MS = 800
const RUN_TIMEOUT_MS = 10 * 60_000
const POLL_MS = 1000

/** Stands in the workflow for an image of the project. */
const PLACEHOLDER = /^\{VQ_MEDIA_(\d+)\}$/

interface ImageBinding {
  inputs: UnknownRecord
  /** Among the inputs of the job, from 1. */
  position: number
}

function imageBindings(workflow: UnknownRecord): ImageBinding[] {
  return Object.values(workflow).flatMap((node) => {
    const { class_type: kind, inputs } = asRecord(node)
    const position = PLACEHOLDER.exec(asText(asRecord(inputs).image))?.[1]
    return kind === 'LoadImage' && position ? [{ inputs: asRecord(inputs), position: Number(position) }] : []
  })
}

/** The first file that a node has saved, as the parameters of its address. */
function savedOutput(outputs: unknown): URLSearchParams | undefined {
  for (const node of Object.values(asRecord(outputs)).map(asRecord)) {
    for (const list of [node.images, node.videos, node.gifs, node.audio]) {
      const { filename, subfolder, type } = asRecord(asList(list)[0])
      if (typeof filename === 'string' && type === 'output') {
        return new URLSearchParams({ filename, subfolder: asText(subfolder), type })
      }
    }
  }
  return undefined
}

interface ComfyUiExecutorOptions {
  env: NodeJS.ProcessEnv
  outputsFolder: string
  pollMs?: number
  probeTimeoutMs?: number
  runTimeoutMs?: number
}

/** Runs the author's own workflow on the author's own ComfyUI. */
export function createComfyUiExecutor(options: ComfyUiExecutorOptions) {
  const { env, outputsFolder, pollMs = POLL_MS } = options
  const { probeTimeoutMs = PROBE_TIMEOUT_MS, runTimeoutMs = RUN_TIMEOUT_MS } = options
  const workflowPath = env.PLOTVANE_COMFYUI_WORKFLOW?.trim() ?? ''
  let workflow: UnknownRecord | undefined

  const addressOf = (path: string) =>
    new URL(path, secureServiceUrl(env.PLOTVANE_COMFYUI_URL?.trim() || DEFAULT_ADDRESS, 'ComfyUI'))

  function ask(path: string, init: RequestInit): Promise<Response> {
    return fetch(addressOf(path), { ...init, credentials: 'omit', redirect: 'error' })
  }

  async function loadWorkflow(): Promise<UnknownRecord | undefined> {
    const { ok } = await ask('/system_stats', { signal: AbortSignal.timeout(probeTimeoutMs) })
    if (!ok || !isAbsolute(workflowPath) || (await stat(workflowPath)).size > MAX_WORKFLOW_BYTES) return undefined
    const read = parseJson(await readFile(workflowPath, 'utf8'))
    return isRecord(read) ? read : undefined
  }

  async function uploadImage(path: string, signal: AbortSignal): Promise<string> {
    const form = new FormData()
    form.set('image', await openAsBlob(path), randomUUID() + extname(path))
    form.set('type', 'input')
    const response = await ask('/upload/image', { method: 'POST', body: form, signal })
    if (!response.ok) throw new Error(`ComfyUI image input upload failed with HTTP ${response.status}`)
    const { name, subfolder } = asRecord(parseJson(await response.text()))
    if (!/^[\w.-]+$/.test(asText(name)) || subfolder) {
      throw new Error('ComfyUI returned an invalid image input reference')
    }
    return asText(name)
  }

  /** Puts the images of the job in the place of the workflow's placeholders. */
  async function bindImages(copy: UnknownRecord, images: readonly string[], signal: AbortSignal): Promise<void> {
    const bindings = imageBindings(copy)
    const positions = new Set(bindings.map(({ position }) => position))
    if (bindings.length !== images.length || positions.size !== bindings.length) {
      throw new Error('ComfyUI LoadImage bindings must match the selected project images')
    }
    for (const { inputs, position } of bindings) {
      const path = images[position - 1] ?? ''
      if (!IMAGE_FILE.test(path)) throw new Error('ComfyUI LoadImage binding requires a project image')
      inputs.image = await uploadImage(path, signal)
    }
  }

  async function queue(prompt: UnknownRecord, clientId: string, signal: AbortSignal): Promise<string> {
    const response = await ask('/prompt', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ prompt, client_id: clientId }),
      signal,
    })
    if (!response.ok) throw new Error(`ComfyUI rejected the workflow with HTTP ${response.status}`)
    const id = asText(asRecord(parseJson(await response.text())).prompt_id)
    if (!id || id.length > 128) throw new Error('ComfyUI response is missing a prompt id')
    return id
  }

  async function outputsOf(promptId: string, signal: AbortSignal): Promise<unknown> {
    for (;;) {
      const response = await ask(`/history/${encodeURIComponent(promptId)}`, { signal })
      if (!response.ok) throw new Error(`ComfyUI history request failed with HTTP ${response.status}`)
      const { status, outputs } = asRecord(asRecord(parseJson(await response.text()))[promptId])
      const { completed, status_str: text } = asRecord(status)
      if (completed === false || text === 'error' || text === 'failed') throw new Error('ComfyUI local workflow failed')
      if (completed === true || text === 'success') return outputs
      await delay(pollMs, signal)
    }
  }

  return {
    async probePlanAComfyUi(): Promise<boolean> {
      workflow = await loadWorkflow().catch(() => undefined)
      return workflow !== undefined
    },

    async runPlanAComfyUi(context: PlanAExecutorContext): Promise<PlanAExecutorResult> {
      if (!workflow) throw new Error('ComfyUI requires a locally configured workflow')
      if (context.signal.aborted) throw new Error('ComfyUI local task was cancelled')
      const copy = structuredClone(workflow)

      async function run(signal: AbortSignal): Promise<PlanAExecutorResult> {
        await bindImages(copy, planALocalPaths(context.inputPayload), signal)
        const promptId = await queue(copy, jobOperationId(context), signal)
        const output = savedOutput(await outputsOf(promptId, signal))
        if (!output) throw new Error('ComfyUI workflow completed without a saved media output')
        const file = await downloadPlanALocalOutput(addressOf(`/view?${output}`), { outputsFolder, signal })
        return { ...file, upstreamTaskId: promptId }
      }
      return withTimeoutSignal(runTimeoutMs, 'ComfyUI local task timed out', run, context.signal)
    },
  }
}

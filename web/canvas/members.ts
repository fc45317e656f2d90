import { cloudCanvasAddress } from '@shared/canvas/address'
import { type CloudCanvas, splitAtShotMarks } from '@shared/canvas/cloud-canvas'
import { queueCanvasStoryboardImport } from '@shared/canvas/storyboard-handoff'
import type { PlatformApi } from '@shared/channels'
import { asList, asRecord, asText, finiteNumber, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import type { WebContext } from '../core/context'
import type { WebMembers } from '../members'
import { createCanvasChannel } from './channel'
import { safeCanvasLaunchPath } from './launch-path'

const PATH = '/api/vq-web/canvas'
const WINDOW_NAME = 'vq-cloud-canvas'

interface Workflow {
  key: string
  id: string
  revision?: number
}

const NO_WORKFLOW: Workflow = { key: 'default', id: '' }

/** The first that is a number, or a text that reads as one. */
function numberOf(...values: unknown[]): number | undefined {
  const [given] = values.filter((value) => value !== undefined && value !== null && value !== '')
  return given === undefined ? undefined : finiteNumber(Number(given))
}

function workflowOf(session: UnknownRecord): Workflow {
  const workflow = asRecord(session.workflow)
  return {
    key: trimmedText(workflow.workflowKey ?? session.workflowKey) || NO_WORKFLOW.key,
    id: trimmedText(workflow.id ?? session.workflowId),
    revision: numberOf(workflow.currentRevision, workflow.revision, session.revision),
  }
}

/** Whether what an answer says of its place, where it says anything, is the place that was asked for. */
function isOfEpisode(session: UnknownRecord, projectId: string, chapterId: string): boolean {
  const agrees = (given: unknown, asked: string) => given === undefined || given === asked
  const { scope } = session
  return (
    agrees(session.projectId, projectId) &&
    agrees(session.chapterId, chapterId) &&
    (scope === undefined || (asRecord(scope).projectId === projectId && asRecord(scope).chapterId === chapterId))
  )
}

function shotsIn({ shots, nodes }: UnknownRecord): unknown[] | undefined {
  if (Array.isArray(shots)) return shots
  if (!Array.isArray(nodes)) return undefined
  return nodes.map((node) => {
    const { title, name, text, content, index } = asRecord(node)
    return { title, name, text: text ?? content, index }
  })
}

function countOf(data: UnknownRecord, given: unknown, text: string): number {
  const listed = [data.shots, data.nodes].find(Array.isArray)
  return finiteNumber(data.count) ?? listed?.length ?? numberOf(given) ?? splitAtShotMarks(text).length
}

/** An earlier one may show another site by now, and says nothing then. */
function isEmpty(shown: Window | null | undefined): shown is Window {
  try {
    return shown?.location.href === 'about:blank'
  } catch {
    return false
  }
}

/** The canvas of an episode, a page of the backend in a window of its own. */
export function createCanvasMembers(context: WebContext) {
  const { request, captureFence, isFenceValid, staleResult, failure, required, failed, dataOf, queryString } = context
  let canvasWindow: Window | null = null
  let openProjectId = ''
  let workflow = NO_WORKFLOW
  let listeners = 0
  const channel = createCanvasChannel(context, (projectId) => projectId === openProjectId)

  function closeIdleChannel(): void {
    if (!listeners && !openProjectId) channel.close()
  }

  function forgetCanvas(): void {
    canvasWindow = null
    openProjectId = ''
  }

  context.onSessionReset(() => {
    forgetCanvas()
    workflow = NO_WORKFLOW
    channel.close()
    // It belongs to the next session then.
    if (listeners) channel.open()
  })

  /** Answers the failure that the member has to hand on, if any. */
  async function send(action: string, body: object, projectId?: string) {
    const fence = captureFence()
    const answer = await request(`${PATH}/${action}`, 'POST', body, projectId, fence)
    if (!answer.ok) return { refusal: failure(answer) }
    return isFenceValid(fence) ? { data: dataOf(answer.data) } : { refusal: staleResult() }
  }

  /** Puts the nodes themselves on the canvas. */
  async function patch(payload: UnknownRecord, data: UnknownRecord) {
    const { projectId, chapterId, documentId, nodes, edges } = payload
    const workflowKey = trimmedText(payload.workflowKey || data.workflowKey || payload.workflowId)
    const expectedRevision = payload.revision ?? data.revision
    if (!workflowKey || expectedRevision === undefined || expectedRevision === null)
      return failed('Canvas storyboard patch requires workflowKey and revision')
    const body = { projectId, chapterId, workflowKey, expectedRevision, upsertNodes: nodes, upsertEdges: asList(edges) }
    const { refusal, data: patched } = await send('patch', body, asText(projectId))
    if (refusal) return refusal
    const { id, revision } = asRecord(patched)
    const count = asList(nodes).length
    const told = { projectId, chapterId, documentId, count, workflowId: id ?? workflowKey, revision }
    channel.post({ type: 'canvas:storyboard-injected', ...told })
    closeIdleChannel()
    return { success: true, result: { ...data, ...asRecord(patched), count } }
  }

  /** Leaves the text for the canvas page, and tells it. */
  function handOver(payload: UnknownRecord, data: UnknownRecord) {
    const text = asText(payload.text)
    const place = {
      projectId: asText(payload.projectId),
      chapterId: asText(payload.chapterId),
      documentId: asText(payload.documentId),
    }
    const workflowId = trimmedText(data.workflowId ?? payload.workflowId ?? workflow.id)
    const revision = numberOf(data.revision, payload.revision, workflow.revision)
    const known = { ...(workflowId && { workflowId }), ...(revision !== undefined && { revision }) }
    const shots = Array.isArray(payload.shots) ? payload.shots : shotsIn(data)
    const handoffId = `web-storyboard-${Date.now()}-${Math.random().toString(36).slice(2)}`
    const message = { type: 'inject-storyboard' as const, ...place, text, ...(shots && { shots }), ...known }
    try {
      queueCanvasStoryboardImport(globalThis.localStorage, message, handoffId)
    } catch {
      // The backend has it, and the message goes out all the same.
    }
    channel.post({ ...message, handoffId })
    const count = countOf(data, payload.count, text)
    channel.post({ type: 'canvas:storyboard-injected', ...place, count, ...known })
    closeIdleChannel()
    return { success: true, result: { ...data, count, ...known } }
  }

  async function inject(given: unknown) {
    const payload = context.payloadObject(given)
    const missing = ['projectId', 'chapterId', 'documentId'].find((name) => !payload[name])
    if (missing) return required(missing)
    const { projectId, chapterId, documentId, text, count } = payload
    if (typeof text !== 'string' && !Array.isArray(payload.shots) && !Array.isArray(payload.nodes))
      return required('text')
    const body = {
      ...{ projectId, chapterId, documentId, text: asText(text) },
      workflowKey: payload.workflowKey ?? workflow.key,
      workflowId: payload.workflowId ?? workflow.id,
      revision: payload.revision ?? workflow.revision,
      ...(Number.isFinite(count) && { count }),
    }
    const { refusal, data } = await send('storyboard', body, asText(projectId))
    if (refusal) return refusal
    const known = asRecord(data)
    return asList(payload.nodes).length ? patch(payload, known) : handOver(payload, known)
  }

  async function open(given: unknown) {
    const { projectId, chapterId, mode = 'editable' } = context.payloadObject(given)
    const scope = { projectId: asText(projectId), chapterId: asText(chapterId) }
    if (!scope.projectId.trim()) return required('projectId')
    if (!scope.chapterId.trim()) return required('chapterId')
    const { refusal, data: session } = await send('open', { ...scope, mode }, scope.projectId)
    if (refusal) return refusal
    if (!isRecord(session) || !isOfEpisode(session, scope.projectId, scope.chapterId))
      return failed('Canvas open returned an invalid session')
    workflow = workflowOf(session)
    const path =
      safeCanvasLaunchPath(session.launchUrl) ??
      safeCanvasLaunchPath(session.baseUrl) ??
      cloudCanvasAddress(scope, { workflowKey: workflow.key, mode: asText(session.mode) || asText(mode) })
    let opened: Window | null = null
    if (typeof globalThis.open === 'function') {
      try {
        opened = globalThis.open(path, WINDOW_NAME)
      } catch (error) {
        return failed(error)
      }
      if (!opened) return failed('浏览器拦截了砚舟画布窗口，请允许弹出窗口后重试。')
    }
    canvasWindow = opened
    openProjectId = scope.projectId
    channel.post({ type: 'canvas:open', ...scope, mode })
    return { success: true, result: session }
  }

  async function close() {
    const { refusal } = await send('close', {})
    if (refusal) return refusal
    if (openProjectId) channel.post({ type: 'canvas:close', projectId: openProjectId })
    try {
      canvasWindow?.close()
    } catch {
      // It may show another site by now.
    }
    forgetCanvas()
    closeIdleChannel()
    return { success: true as const, result: undefined }
  }

  /** Under its name the same window shows the canvas later, or goes on showing it. */
  function reserveCanvasWindow() {
    const reserved = globalThis.open?.('', WINDOW_NAME)
    if (isEmpty(reserved)) reserved.document.title = '正在打开本集画布…'
    return () => {
      if (isEmpty(reserved)) reserved.close()
    }
  }

  return {
    reserveCanvasWindow,
    openVqCanvas: async (opening) => (await open(opening)) as Awaited<ReturnType<PlatformApi['openVqCanvas']>>,
    closeVqCanvas: close,
    injectVqCanvasStoryboard: async (storyboard) =>
      (await inject(storyboard)) as Awaited<ReturnType<PlatformApi['injectVqCanvasStoryboard']>>,
    async readCloudCanvas(scope) {
      const answer = await request(`${PATH}?${queryString({ ...scope })}`, 'GET', undefined, scope.projectId)
      if (answer.ok) return context.ok(dataOf(answer.data) as CloudCanvas)
      return { ...failure(answer), isSignedOut: answer.error.unauthorized }
    },
    onVqCanvasEvent(listener) {
      channel.open()
      listeners++
      let stop: (() => void) | undefined = context.subscribe('onVqCanvasEvent', listener)
      return () => {
        if (!stop) return
        stop()
        stop = undefined
        listeners--
        closeIdleChannel()
      }
    },
  } satisfies WebMembers
}

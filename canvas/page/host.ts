import type { CanvasTaskRequest, CanvasTaskResult } from '@shared/canvas/requests'

type Envelope<T> = { success: true; result: T } | { success: false; error: string }

/** What the host puts beside the page. */
interface HostBridges {
  vqCanvas?: { submitTask(request: CanvasTaskRequest): Promise<Envelope<CanvasTaskResult>> }
  tidewrenDesktop?: { showItemInFolder(path: string): Promise<{ opened: boolean } | { success: false; error: string }> }
}

const bridges = window as HostBridges

export async function submitTask(request: CanvasTaskRequest): Promise<void> {
  if (!bridges.vqCanvas) throw new Error('请从砚舟写作打开画布')
  const answer = await bridges.vqCanvas.submitTask(request)
  if (!answer.success) throw new Error(answer.error)
}

export async function showItemInFolder(path: string): Promise<void> {
  const answer = await bridges.tidewrenDesktop?.showItemInFolder(path)
  if (answer && 'error' in answer) throw new Error(answer.error)
}

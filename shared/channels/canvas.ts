import type { CanvasBalanceState } from '@shared/canvas/balance'
import type { CanvasImportResult } from '@shared/canvas/page-hooks'
import type {
  CanvasBootstrapRequest,
  CanvasBootstrapResult,
  CanvasMode,
  CanvasStoryboardRequest,
  CanvasTaskRequest,
  CanvasTaskResult,
} from '@shared/canvas/requests'
import type { CanvasStatus, VqCanvasEvent, VqCanvasSession } from '@shared/canvas/session'
import type { JimengCredentialStatus, JimengLocalStatus } from '@shared/jimeng/status'
import { type ChannelName, hostEvent, request } from './define'

interface CanvasOpening {
  projectId: string
  chapterId: string
  /** "editable" when absent. */
  mode?: CanvasMode
}

const JIMENG_FAILED = '即梦本地操作失败'

export const canvasRequests = {
  /** Opens the canvas of a chapter in its own window, or takes the open one there. Save the workspace before. */
  openVqCanvas: request<CanvasOpening, { result: VqCanvasSession }>('plotvane:vq-canvas-open', '画布启动失败'),
  /** Fails, and changes nothing, when the canvas could not save. */
  closeVqCanvas: request<void>('plotvane:vq-canvas-close', '画布关闭失败'),
  /** The canvas of the chapter must be open and editable. */
  injectVqCanvasStoryboard: request<CanvasStoryboardRequest, { result: CanvasImportResult }>(
    'plotvane:vq-canvas-inject-storyboard',
    '注入画布失败',
  ),
  /** What the cards of these chapters are still making in the cloud, by name, whether the canvas is open or not. */
  listVqCanvasOrders: request<{ projectId: string; chapterIds: readonly string[] }, { result: string[] }>(
    'plotvane:vq-canvas-orders',
    '画布任务读取失败',
  ),
  getVqCanvasStatus: request<void, { result: CanvasStatus }>(
    'plotvane:vq-canvas-status',
    '画布状态读取失败',
    'own-page-or-canvas',
  ),
  bootstrapVqCanvas: request<CanvasBootstrapRequest, { result: CanvasBootstrapResult }>(
    'plotvane:vq-canvas-bootstrap',
    '画布初始化失败',
    'own-page-or-canvas',
  ),
  submitVqCanvasTask: request<CanvasTaskRequest, { result: CanvasTaskResult }>(
    'plotvane:vq-canvas-task',
    '画布任务提交失败',
    'own-page-or-canvas',
  ),
  /** Answers what is known, and has the balance read anew: that arrives as an event in the canvas window. */
  getVqCanvasBalance: request<void, { result: CanvasBalanceState }>(
    'plotvane:vq-canvas-balance',
    '余额读取失败',
    'own-page-or-canvas',
  ),
  getVqCanvasJimengStatus: request<void, { result: JimengLocalStatus }>(
    'plotvane:vq-canvas-jimeng-status',
    JIMENG_FAILED,
    'own-page-or-canvas',
  ),
  saveAndValidateVqCanvasJimeng: request<{ sessionId: string }, { result: JimengCredentialStatus }>(
    'plotvane:vq-canvas-jimeng-save-validate',
    JIMENG_FAILED,
    'own-page-or-canvas',
  ),
  validateVqCanvasJimeng: request<void, { result: JimengCredentialStatus }>(
    'plotvane:vq-canvas-jimeng-validate',
    JIMENG_FAILED,
    'own-page-or-canvas',
  ),
  clearVqCanvasJimeng: request<void, { result: JimengCredentialStatus }>(
    'plotvane:vq-canvas-jimeng-clear',
    JIMENG_FAILED,
    'own-page-or-canvas',
  ),
  /** Shows where a file lies. */
  showVqCanvasItemInFolder: request<string, { opened: true; path: string }>(
    'plotvane:vq-canvas-show-item-in-folder',
    '无法显示文件位置',
    'own-page-or-canvas',
  ),
}

export const canvasEvents = {
  /** What becomes of the canvas backend. The canvas window hears it too, but for what its gateway reports. */
  onVqCanvasEvent: hostEvent<VqCanvasEvent>('plotvane:vq-canvas-event'),
}

/** Goes to the canvas window alone. */
export const CANVAS_BALANCE_EVENT: ChannelName = 'plotvane:vq-canvas-balance-event'

import { randomUUID } from 'node:crypto'
import type { Host } from '@main/app/host'
import { createGate } from '@shared/async/gate'
import { delay, withTimeLimit } from '@shared/async/waits'
import { type CanvasBalanceState, emptyCanvasBalance } from '@shared/canvas/balance'
import type { CanvasImportResult, CanvasStoryboardImport } from '@shared/canvas/page-hooks'
import { type CanvasOpenRequest, vqCanvasOpenRequestSchema } from '@shared/canvas/requests'
import { assertVqCanvasScope } from '@shared/canvas/scope'
import {
  type CanvasChapterScope,
  type CanvasProjectScope,
  stableVqCanvasSessionPartition,
} from '@shared/canvas/scope-storage'
import type { VqCanvasEvent, VqCanvasSession } from '@shared/canvas/session'
import { HOST_EVENTS } from '@shared/channels'
import { asRecord, asText, errorMessage, recordList, type UnknownRecord, uniqueBy } from '@shared/values'
import { assertVqCanvasComponent } from '../component/check'
import { readCanvasOrders } from '../orders'
import { VqCanvasHost } from '../process/host'
import { canvasBackendOptions } from '../session/backend-options'
import { canvasDownloadSaveDialogOptions } from '../session/download-dialog'
import { type CanvasSession, type CanvasSessionOptions, createCanvasSession } from '../session/session'
import { type CanvasAccount, CanvasWindow, type CanvasWindowOptions } from './canvas-window'
import { INJECT_STORYBOARD, IS_READY_FOR_STORYBOARD, SAVE_IN_PAGE } from './page-calls'

const SAVE_TIMEOUT_MS = 10_000
const IMPORT_TIMEOUT_MS = 30_000
const IMPORT_RETRY_MS = 100
const FORCE_CLOSE = 1

interface CanvasWindowHostOptions
  extends CanvasSessionOptions,
    Pick<Host, 'desktop' | 'windows' | 'channels' | 'recordAppCrashEvent'>,
    Pick<CanvasWindowOptions, 'readTheme'> {
  account: CanvasAccount
  loadBridgeScript(): Promise<string>
}

/** The canvas, as the rest of the studio sees it: one window on one project, with all that runs behind it. */
export class VqCanvasWindowHost {
  readonly #options: CanvasWindowHostOptions
  readonly #backend: VqCanvasHost
  readonly #session: CanvasSession
  readonly #openings = createGate(1)
  #window?: CanvasWindow
  /** What the canvas was last opened for. */
  #opened?: CanvasOpenRequest
  #closing?: Promise<void>
  #disposing?: Promise<void>
  #closeRequest?: Promise<boolean>

  constructor(options: CanvasWindowHostOptions) {
    this.#options = options
    this.#session = createCanvasSession({
      ...options,
      getBackend: () => this.#backend,
      selectDownloadSavePath: (request) => this.#selectDownloadSavePath(request),
    })
    this.#backend = new VqCanvasHost({
      ...canvasBackendOptions(options.paths, options.env),
      sessionScope: 'project',
      backendEnvironmentFactory: this.#session.prepare,
      onEvent: (event) => this.#tell(event),
    })
    options.windows.setSecondaryWindowProvider(
      () => this.#window?.appWindow,
      () => this.requestClose(),
    )
  }

  getBackendHost(): VqCanvasHost {
    return this.#backend
  }

  getSession(): VqCanvasSession | undefined {
    return this.#backend.getSession()
  }

  /** Opens the canvas of a chapter. When that of its project is open, the page goes there. */
  open(input: unknown): Promise<VqCanvasSession> {
    const request = vqCanvasOpenRequestSchema.parse(input)
    return this.#openings.run(() => this.#open(request))
  }

  /** Hands a storyboard to the page, which answers when it has saved the cards. */
  async injectStoryboard(scope: CanvasChapterScope, documentId: string, text: string): Promise<CanvasImportResult> {
    this.#assertEditable(scope, '请先打开本集可编辑画布')
    const { videos, warnings } = await this.#backend.parseStoryboardVideos(scope, text)
    const episodeAssets = await this.#options.assets.getEpisodeAssets(scope.projectId, scope.chapterId)
    this.#assertEditable(scope, '画布已关闭，未注入分镜')
    const window = this.#window
    if (!window?.appWindow || window.appWindow.isClosed()) throw new Error('画布窗口已关闭')

    const source = { ...scope, documentId }
    const context = await this.#options.assets.getStoryboardContext(scope.projectId, documentId)
    // The storyboard can name what the episode's own text does not.
    const pictures = context.segments?.flatMap((segment) => segment.pictures) ?? []
    const assets = uniqueBy([...episodeAssets, ...pictures], ({ assetId }) => assetId)
    const request = { requestId: randomUUID(), videos, source, episodeAssets: assets }
    const payload: CanvasStoryboardImport = { ...context, ...request }
    const deadline = Date.now() + IMPORT_TIMEOUT_MS
    while (Date.now() < deadline) {
      if (this.#window !== window) throw new Error('画布已切换或关闭，未注入分镜')
      if (window.isLoaded() && (await window.call(IS_READY_FOR_STORYBOARD))) {
        const result = (await window.call(INJECT_STORYBOARD, payload)) as CanvasImportResult
        await window.focus()
        // The page has seen only what was read out of the storyboard, not what that left out.
        return { ...result, warnings: [...warnings, ...(result.warnings ?? [])] }
      }
      await delay(IMPORT_RETRY_MS)
    }
    throw new Error('画布未就绪，请结束当前操作后重试注入')
  }

  /** Fails when the page does not confirm that everything is saved. `hold` says that it is about to close. */
  async flush(hold = false): Promise<void> {
    const window = this.#window
    if (!window?.isLoaded() || window.mode === 'readonly') return
    const tooLate = () => new Error('画布保存等待超过 10 秒')
    const receipt = await withTimeLimit(window.call(SAVE_IN_PAGE, { hold }), SAVE_TIMEOUT_MS, tooLate)
    const { saved, unsaved } = asRecord(receipt)
    if (saved === true) return
    const isBackendLost = !this.#backend.getSession()
    if (!isBackendLost || !this.#opened || !Array.isArray(unsaved)) {
      throw new Error('画布最后的修改尚未确认保存，已取消关闭。')
    }
    await this.#saveElsewhere(this.#opened, recordList(unsaved))
    // It can say nothing more: it was made for the backend that is gone.
    this.#window = undefined
    await window.destroy()
  }

  /** The page's backend has ended by itself, so a new one takes the edits. */
  async #saveElsewhere(opened: CanvasOpenRequest, unsaved: UnknownRecord[]): Promise<void> {
    await this.#startBackend(opened)
    for (const { chapterId, content } of unsaved) {
      const path = `/api/vq/boards/${encodeURIComponent(asText(chapterId))}`
      await this.#backend.requestJson('PUT', path, opened.scope, content)
    }
  }

  /** Of everything that is under way, the next start finds all but speech again. */
  async #refuseToLoseSpeech(): Promise<void> {
    const session = this.#backend.getSession()
    if (session?.mode !== 'editable') return
    const orders = await readCanvasOrders(this.#options.paths.data, session.scope.projectId)
    const speech = orders.filter(({ kind }) => kind === 'audio').map(({ name }) => name)
    if (speech.length) {
      throw new Error(`${speech.join('、')}正在生成。云端不保存音频，现在关闭就收不到了，费用不退。`)
    }
  }

  /** When the page cannot save, or speech would be lost, it fails and leaves all as it was. */
  close(): Promise<void> {
    this.#closing ??= this.flush(true)
      .then(() => this.#refuseToLoseSpeech())
      .then(() => this.forceClose())
      .finally(() => (this.#closing = undefined))
    return this.#closing
  }

  /** Ends window, backend and gateway without saving. */
  forceClose(): Promise<void> {
    this.#disposing ??= this.#dispose().finally(() => (this.#disposing = undefined))
    return this.#disposing
  }

  /** The author wants it closed, and decides when it cannot save. Answers whether it is closed. */
  requestClose(): Promise<boolean> {
    this.#closeRequest ??= this.#closeOrAsk().finally(() => (this.#closeRequest = undefined))
    return this.#closeRequest
  }

  /** The studio quits. When the page cannot save, this fails, which cancels the quit, and the author is asked. */
  async closeForQuit(): Promise<void> {
    try {
      await this.close()
    } catch (error) {
      this.#closeRequest ??= this.#askToForce(error).finally(() => (this.#closeRequest = undefined))
      this.#closeRequest.catch(() => {})
      throw error
    }
  }

  /** Before the project is deleted. What the page cannot save now goes with the project. */
  async closeForProject(projectId: string): Promise<void> {
    const partition = this.#partitionOf({ projectId })
    if (!partition.isOpen() && this.#session.getActive().projectId !== projectId) return
    await this.close().catch(() => this.forceClose())
    if (partition.isOpen()) throw new Error('该项目的画布仍在打开，请关闭画布后重试')
  }

  bootstrap(request: unknown) {
    return this.#backend.bootstrap(request)
  }

  submitTask(request: unknown) {
    return this.#backend.submitTask(request)
  }

  refreshBalance(): CanvasBalanceState {
    return this.#window?.refreshBalance() ?? emptyCanvasBalance()
  }

  async #open(request: CanvasOpenRequest): Promise<VqCanvasSession> {
    assertVqCanvasComponent(this.#options.paths)
    await this.#closing?.catch(() => {})
    await this.#disposing
    if (!this.#backend.getSession()) await this.#flushOrAsk()
    const running = this.#backend.getSession()
    if (running && (running.scope.projectId !== request.scope.projectId || running.mode !== request.mode))
      await this.close()

    // The browser takes as long to start as the backend, so both start together. The window tells when it cannot.
    const browser = this.#partitionOf(request.scope)
      .hold()
      .catch(() => async () => {})
    try {
      return await this.#show(request)
    } finally {
      void browser.then((release) => release())
    }
  }

  /** Without a backend the page may hold edits that nobody can take. Then the author decides whether they go. */
  async #flushOrAsk(): Promise<void> {
    try {
      await this.flush()
    } catch (error) {
      if (!(await this.#askToForce(error))) throw error
    }
  }

  async #show(request: CanvasOpenRequest): Promise<VqCanvasSession> {
    const mounted = this.#window?.isLoaded() ? this.#window : undefined
    const session = await this.#startBackend(request)
    try {
      const window = await this.#ensureWindow(request)
      await this.#backend.bootstrap(request)
      this.#opened = request
      await window.focus()
      return session
    } catch (error) {
      const isAsBefore = mounted && this.#window === mounted && mounted.isLoaded()
      if (!isAsBefore) await this.forceClose().catch(() => {})
      throw error
    }
  }

  #partitionOf(project: CanvasProjectScope) {
    return this.#options.desktop.partition(stableVqCanvasSessionPartition(project))
  }

  async #startBackend(request: CanvasOpenRequest): Promise<VqCanvasSession> {
    try {
      const session = await this.#backend.open(request)
      this.#session.serve(request.scope)
      return session
    } catch (error) {
      await this.#session.stop()
      throw error
    }
  }

  async #ensureWindow({ scope, mode, projectTitle }: CanvasOpenRequest): Promise<CanvasWindow> {
    const partition = this.#partitionOf(scope)
    const baseUrl = this.#backend.getSession()?.baseUrl ?? ''
    const origins = this.#backend.getRequestOriginsForHost()
    const entrance = { baseUrl, origins, token: this.#backend.getSessionTokenForHost() }
    const old = this.#window
    if (old?.fits(partition, entrance)) {
      await old.admit(entrance)
      return old
    }
    this.#window = undefined
    await old?.destroy()

    const window = new CanvasWindow(
      {
        ...this.#options,
        partition,
        mode,
        title: `砚舟画布 · ${projectTitle}`,
        bridgeScript: await this.#options.loadBridgeScript(),
        onCloseRequested: () => void this.requestClose(),
        onGivenUp: () => void this.forceClose(),
        onLost: () => {
          if (this.#window === window) void this.forceClose()
        },
      },
      entrance,
    )
    this.#window = window
    await window.open()
    return window
  }

  async #dispose(): Promise<void> {
    const window = this.#window
    this.#window = undefined
    await window?.destroy()
    await this.#backend.close()
    await this.#session.stop()
  }

  async #closeOrAsk(): Promise<boolean> {
    try {
      await this.close()
      return true
    } catch (error) {
      return this.#askToForce(error)
    }
  }

  async #askToForce(error: unknown): Promise<boolean> {
    const { desktop, recordAppCrashEvent } = this.#options
    const window = this.#window?.appWindow
    if (!window || window.isClosed()) return true
    await window.focus()
    const button = await desktop.dialogs.message({
      type: 'error',
      window,
      title: '画布关闭失败',
      message: '画布保存或关闭未完成。可以返回画布重试，也可以强制关闭。',
      detail: errorMessage(error),
      buttons: ['返回画布', '强制关闭'],
      cancelId: 0,
    })
    if (button !== FORCE_CLOSE) return false
    recordAppCrashEvent({ event: 'canvas-close-forced', windowKind: 'canvas' })
    await this.forceClose()
    return true
  }

  async #selectDownloadSavePath(request: unknown): Promise<string | undefined> {
    const dialog = canvasDownloadSaveDialogOptions(request)
    const window = this.#window?.appWindow
    if (!window || window.isClosed()) throw new Error('画布窗口已关闭，请重新打开后下载')
    return (await this.#options.desktop.dialogs.saveFile({ ...dialog, window })) || undefined
  }

  #assertEditable(scope: CanvasChapterScope, refusal: string): void {
    const session = this.#backend.getSession()
    if (session?.mode !== 'editable') throw new Error(refusal)
    assertVqCanvasScope(scope, session.scope, 'storyboard import scope')
  }

  #tell(event: VqCanvasEvent): void {
    if (event.type === 'backend-exit') this.#window?.bar()
    this.#window?.send(HOST_EVENTS.onVqCanvasEvent.name, event)
    this.#options.onEvent(event)
  }
}

/*
 * Adds a guide to the LibTV entry of the settings, with a button that has the local backend
 * install the CLI. Starting the install is one request; after that the state is polled, and `show`
 * turns each state into the button's label and the status line. When the CLI is there, the page's
 * own refresh button is clicked and the model sources are announced as changed. The marks set on
 * the page's buttons let this code and the settings navigation find them again.
 */
import { delay } from '@shared/async/waits'
import { asRecord, errorMessage, parseJson, trimmedText } from '@shared/values'
import { make, makeButton, setText } from './dom'
import { notifyModelSourcesChanged } from './settings-look'

const STATE_ROUTE = '/api/local-runtime/libtv-cli'
const INSTALL_LABEL = '自动下载并安装 CLI'
/**
 * 180 polls with 500 ms before each make 90 seconds of waiting, plus the time the requests
 * themselves take.
 */
const POLL_MS = 500
const MAX_POLLS = 180

export const LIBTV_VENDOR = '[data-wrentide-source-vendor="LibTV CLI"]'
export const LIBTV_REFRESH = '[data-vq-libtv-refresh]'

interface InstallState {
  installed?: boolean
  installing?: boolean
  installError?: string
}

async function askBackend(path: string, failure: string, init?: RequestInit): Promise<InstallState> {
  const response = await fetch(path, { cache: 'no-store', ...init })
  // The body is read before the status is judged, since a refusal may carry the backend's own
  // error text, which is preferred to the general one.
  const answer = asRecord(parseJson(await response.text()))
  if (!response.ok) throw new Error(trimmedText(answer.error) || `${failure}（${response.status}）`)
  // Only a literal `true` counts, so a missing or oddly typed field reads as false.
  return {
    installed: answer.installed === true,
    installing: answer.installing === true,
    installError: trimmedText(answer.installError),
  }
}

const readState = () => askBackend(STATE_ROUTE, '读取 LibTV CLI 状态失败')

/** The page's own buttons, which the guide speaks of. */
function markButtons(body: Element): void {
  const buttons = [...body.querySelectorAll('button')]
  const textOf = (button: Element) => button.textContent?.trim() ?? ''
  // An earlier mark settles which button it is; the search by label is needed only the first time.
  const login =
    body.querySelector('[data-vq-libtv-login]') ??
    buttons.find((button) => textOf(button).includes('登录') || textOf(button) === '更换账号')
  login?.setAttribute('data-vq-libtv-login', '')
  const refresh = buttons.find((button) => textOf(button) === '刷新状态')
  // Once relabelled below, the button no longer matches this search, so a second call ends here
  // and the attribute is what finds it from then on.
  if (!refresh) return
  refresh.textContent = '重新检测'
  refresh.setAttribute('data-vq-libtv-refresh', '')
}

function buildGuide(body: Element): HTMLElement {
  const install = makeButton({ 'data-vq-libtv-install': '' }, INSTALL_LABEL)
  const status = make(
    'span',
    { role: 'status', 'aria-live': 'polite', 'data-vq-libtv-install-status': '' },
    '正在检查 CLI 状态…',
  )

  function say(text: string, tone = 'neutral'): void {
    setText(status, text)
    status.dataset.tone = tone
  }

  function show({ installed, installing, installError }: InstallState): void {
    // `installed` outweighs the other two fields. A state holding nothing but `installError`, as
    // after a failed start, leaves the button visible, enabled and labelled for another try.
    install.hidden = installed === true
    install.disabled = installing === true
    setText(install, installing ? '正在下载并安装…' : installError ? '重试自动安装' : INSTALL_LABEL)
    if (installed) say('CLI 已安装，可以登录。', 'success')
    else if (installing) say('正在下载官方 CLI，请保持网络连接…')
    else if (installError) say(installError, 'danger')
    else say('未安装 CLI')
  }

  async function runInstall(): Promise<InstallState> {
    // The answer to the start request is not used; only a refusal matters, and it throws. Progress
    // comes from the polls.
    await askBackend(`${STATE_ROUTE}/install`, '启动自动安装失败', { method: 'POST' })
    for (let poll = 0; poll < MAX_POLLS; poll++) {
      await delay(POLL_MS)
      const state = await readState()
      show(state)
      // No longer installing means either done or failed; the caller tells them apart by
      // `installed`.
      if (!state.installing) return state
    }
    // This ends the waiting, not the backend's work. The error reaches `startInstall`, which
    // offers a retry.
    throw new Error('自动安装超时，请检查网络后重试。')
  }

  async function startInstall(): Promise<void> {
    // Locked at once, before the first poll can report that an install is running.
    install.disabled = true
    say('正在启动下载…')
    try {
      const { installed } = await runInstall()
      // `show` has already given the reason and unlocked the button during the last poll.
      if (!installed) return
      // The page keeps its own view of the CLI, and its refresh button brings that up to date.
      body.querySelector<HTMLElement>(LIBTV_REFRESH)?.click()
      notifyModelSourcesChanged()
    } catch (error) {
      show({ installError: errorMessage(error, '启动自动安装失败') })
    }
  }

  install.addEventListener('click', () => void startInstall())
  // If the state cannot be read, only the status line changes; the install button stays usable.
  readState().then(show, () => say('无法读取自动安装状态，可使用上方官方安装包手动安装。'))

  return make(
    'section',
    { class: 'vq-guide', 'data-vq-libtv-setup-guide': '' },
    make('h3', {}, 'LibTV 接入指引'),
    make(
      'ol',
      {},
      make(
        'li',
        {},
        'Windows 用户可以直接点击“自动下载并安装 CLI”；程序会下载固定版本并校验后安装到',
        make('code', {}, '%USERPROFILE%\\.libtv\\libtv.exe'),
        '。网络不可用时，也可以下载下方官方安装包并按包内',
        make('code', {}, 'scripts/install.md'),
        '手动安装。',
      ),
      make('li', {}, '安装完成后点击“重新检测”，再点击“登录 LibTV”，在打开的官方网页完成账号授权。'),
      make('li', {}, '显示“已连接”后，回到画布选择带“LibTV CLI”的图片或视频模型。'),
      make(
        'li',
        {},
        '需要更换账号时，点击“更换账号”；画布会先退出旧授权，再打开官方网页登录。请在网页退出原账号并登录目标账号，完成授权后这里会自动显示新账号。生成任务进行中请等待完成再切换，已有画布和素材保留。',
      ),
    ),
    make('div', { class: 'vq-row' }, install, status),
    make(
      'p',
      { class: 'vq-note' },
      '通过本机 CLI 提交，由 LibTV 云端生成，使用你的 LibTV 账户积分。参考素材会上传至 LibTV；无需填写 TANSY API Key。在终端登录的账号与此画布中的授权独立，请在这里完成登录。',
    ),
  )
}

/** Tells in the settings how LibTV is set up, and can install it. */
export function installLibTvSettingsGuide(): void {
  // The vendor entry may not be rendered yet, and a guide already in place is kept, so repeated
  // calls do no harm.
  const body = document.querySelector(`${LIBTV_VENDOR} [data-wrentide-vendor-body]`)
  if (!body || body.querySelector('[data-vq-libtv-setup-guide]')) return
  // Marking comes before the guide is inserted, so the search by label sees only the buttons the
  // body already had.
  markButtons(body)
  body.prepend(buildGuide(body))
}

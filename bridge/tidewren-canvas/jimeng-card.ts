/*
 * Builds the settings card in which the author stores, checks and clears a Jimeng SessionID. Each
 * button hands a request already under way to `runAndTell`, which awaits it through `run` and then
 * tells the page that its model sources may have changed. Success and failure both end in `show`,
 * which alone sets the badge and decides which buttons can be seen.
 */
import { type JimengCredentialStatus, jimengSessionState } from '@shared/jimeng/status'
import { errorMessage } from '@shared/values'
import type { AnswerTo, AskHost } from './ask-host'
import { make, makeButton, setText } from './dom'
import { notifyModelSourcesChanged } from './settings-look'

const FAILED = '即梦本地操作失败'
export const JIMENG_CARD = '[data-vq-jimeng-local-settings]'
/** What the card says when a model has sent the author here. */
export const SETUP_PROMPT = '[data-vq-jimeng-setup-prompt]'

/**
 * One `run` serves all four members, so each of their answers must carry a status that `show` can
 * take.
 */
type JimengMember =
  'getVqCanvasJimengStatus' | 'saveAndValidateVqCanvasJimeng' | 'validateVqCanvasJimeng' | 'clearVqCanvasJimeng'

function buildCard(ask: AskHost): HTMLElement {
  const badge = make('span', { role: 'status', 'data-vq-jimeng-status-badge': '', 'data-tone': 'neutral' }, '读取中…')
  const message = make('p', { 'data-vq-jimeng-status-message': '' }, '正在读取本机配置状态…')
  const field = make('input', {
    type: 'password',
    class: 'input',
    maxlength: '4096',
    autocomplete: 'off',
    autocapitalize: 'off',
    spellcheck: 'false',
    placeholder: '粘贴即梦 Cookie 中 sessionid 字段的值',
    'data-vq-jimeng-session-id': '',
  })
  const save = makeButton({ 'data-vq-jimeng-save': '' }, '保存并检测')
  const validate = makeButton({ 'data-vq-jimeng-validate': '', hidden: '' }, '重新检测')
  const clear = makeButton({ 'data-vq-jimeng-clear': '', hidden: '', 'data-tone': 'warning' }, '清除 SessionID')
  const buttons = [save, validate, clear]

  // Without a status, as after a failure, the card falls back to the state for `undefined` and
  // hides the two buttons that need a stored SessionID. For the message a fault comes first, then
  // the status's own error, then the general text.
  function show(status?: JimengCredentialStatus, fault = ''): void {
    const state = jimengSessionState(status)
    setText(badge, state.badge)
    badge.dataset.tone = state.tone
    setText(message, fault || status?.error || state.message)
    validate.hidden = clear.hidden = !status?.configured
    // The prompt asks for a working SessionID, so it goes as soon as one is confirmed.
    if (status?.valid) document.querySelector(SETUP_PROMPT)?.remove()
  }

  async function run(asked: Promise<AnswerTo<JimengMember>>): Promise<void> {
    // All three are locked together, so saving, checking and clearing cannot overlap from this
    // card.
    for (const button of buttons) button.disabled = true
    try {
      const answer = await asked
      // Throwing here sends an answered failure down the same path as any other error.
      if (!answer.success) throw new Error(answer.error || FAILED)
      show(answer.result)
    } catch (error) {
      show(undefined, errorMessage(error, FAILED))
    }
    // The SessionID does not stay in the page, whatever the outcome; after a failed save it has to
    // be pasted again.
    field.value = ''
    for (const button of buttons) button.disabled = false
  }

  function runAndTell(asked: Promise<AnswerTo<JimengMember>>): void {
    setText(message, '请稍候，正在联系即梦本地服务…')
    // `run` catches its own errors, so the page is told after a failure as well.
    void run(asked).then(notifyModelSourcesChanged)
  }

  // `click()` does nothing on a disabled button, so Enter cannot start a second save while one is
  // running.
  field.addEventListener('keydown', ({ key }) => key === 'Enter' && save.click())
  save.addEventListener('click', () => {
    // An entry of spaces alone counts as empty and sends no request.
    const sessionId = field.value.trim()
    if (sessionId) runAndTell(ask('saveAndValidateVqCanvasJimeng', { sessionId }))
    else setText(message, 'SessionID 不能为空')
  })
  validate.addEventListener('click', () => runAndTell(ask('validateVqCanvasJimeng')))
  clear.addEventListener('click', () => runAndTell(ask('clearVqCanvasJimeng')))
  // Reading the status changes nothing, so this goes straight to `run`, without telling the page.
  void run(ask('getVqCanvasJimengStatus'))

  return make(
    'section',
    { class: 'vq-guide', 'data-vq-jimeng-local-settings': '' },
    make('div', { class: 'vq-row' }, make('h3', {}, '即梦本地（SessionID）'), badge),
    message,
    make('label', {}, 'SessionID', field),
    make(
      'p',
      { class: 'vq-note' },
      '只填写 Cookie 的 sessionid Value。保存后不会回显，也不会写入画布文件或上传到云端。',
    ),
    make('div', { class: 'vq-row' }, ...buttons),
  )
}

/** Puts the author's own Jimeng account into the settings. */
export function installJimengSettingsCard(ask: AskHost): void {
  // The settings page need not be there yet. The check for an existing card lets this be called
  // again and again without adding a second one.
  const page = document.querySelector('[data-wrentide-settings-page="local-service"]')
  if (page && !page.querySelector(JIMENG_CARD)) page.prepend(buildCard(ask))
}

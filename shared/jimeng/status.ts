/** The error of a task that was started without a stored SessionID. */
export const NO_SESSION = 'JIMENG_LOCAL_NO_SESSION'

/** What the host says of the author's own Jimeng session. The SessionID itself never leaves it. */
export interface JimengCredentialStatus {
  /** A SessionID is stored. */
  configured: boolean
  valid: boolean
  /** The last check could not be made, which says nothing of the SessionID. */
  retryable: boolean
  errorCode?: string
  validatedAt?: string
  credits?: number
  error?: string
}

export interface JimengLocalStatus extends JimengCredentialStatus {
  sidecarRunning: boolean
}

const SESSION_STATES = {
  valid: { badge: '已验证', tone: 'success', message: 'SessionID 已验证，可以在画布模型中选择即梦本地。' },
  configured: { badge: '待验证', tone: 'warning', message: 'SessionID 已保存但尚未通过验证，请重新检测。' },
  none: { badge: '未配置', tone: 'neutral', message: '请填写 SessionID 后保存并检测。' },
} as const

/** What settings say of it. */
export const jimengSessionState = (status?: Pick<JimengCredentialStatus, 'configured' | 'valid'>) =>
  SESSION_STATES[status?.valid ? 'valid' : status?.configured ? 'configured' : 'none']

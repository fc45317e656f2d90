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

/** The cloud's user record. It is kept whole; these are the fields that the studio reads. */
export interface CloudUser {
  id: string
  name?: string
  displayName?: string
}

/** One organization or team of an account, kept whole. */
export interface CloudMembership {
  organizationId: string
  organizationName?: string
  teamId?: string | null
  teamName?: string | null
  role?: string
  roleNormalized?: string
}

/** Both ids are set, or both are null. */
export interface ActiveScope {
  activeOrganizationId: string | null
  activeTeamId: string | null
}

/** The signed-in account without its tokens: the only form of a session that leaves the cloud client. */
export interface PublicSession extends ActiveScope {
  cloudBaseUrl: string
  deviceId: string
  user: CloudUser
  memberships: CloudMembership[]
  accessExpiresAt?: string | number
  refreshExpiresAt?: string | number
  /** The cloud that the studio is set to, where the sign-in is an earlier one at another. Only pages are told. */
  cloudOfSettings?: string
}

export interface LoginRequest {
  username: string
  password: string
  cloudBaseUrl?: string
  /** A forgotten password is replaced. Only a local cloud does that, for the user to whom it belongs. */
  setsPassword?: boolean
  /** A local cloud that knows others, but not this name, says so before it makes the account at the next try. */
  asksBeforeNew?: boolean
}

/** The account and team that a long task was started in. */
export interface CloudScope {
  userId: string
  organizationId: string | null
  teamId: string | null
}

export interface CloudBalanceSnapshot {
  currency: 'CNY'
  balance: number
  frozenAmount: number
  totalSpent: number
  mode: 'OFF' | 'SHADOW' | 'ENFORCE' | 'UNKNOWN'
}

export type WritingProtocol = 'chat-completions' | 'responses'
export type SystemRole = 'system' | 'developer'

export interface ModelRouting {
  isDefault?: boolean
  tags?: string[]
}

export interface WritingMetadata extends ModelRouting {
  endpoint?: string
  protocol: WritingProtocol
  supportsStreaming?: boolean
  supportsTools?: boolean
  supportsImageInput?: boolean
  supportsVision?: boolean
  systemRole?: SystemRole
  contextWindow?: number
  maxTokens?: number
}

export interface ModelCapabilities {
  imageInput?: boolean
  llm?: { imageInput?: boolean }
}

export interface CloudModelEntry {
  /** The model key that is sent back to the cloud. It may carry a line prefix before "::". */
  value: string
  label: string
  provider?: string
  providerName?: string
  writing?: WritingMetadata
  image?: ModelRouting & { topImage?: boolean }
  video?: ModelRouting
  audio?: ModelRouting
  capabilities?: ModelCapabilities
}

export interface CloudModelLists {
  llm: CloudModelEntry[]
  image: CloudModelEntry[]
  video: CloudModelEntry[]
  audio: CloudModelEntry[]
  lipsync: CloudModelEntry[]
}

export interface CloudImageLines {
  imageModels: CloudModelEntry[]
  preferredImageModel: string
}

/** The lines among which a page lets the author choose. Those for images are absent when their own list could not be read. */
export interface CloudModelCatalog extends Partial<CloudImageLines> {
  models: CloudModelEntry[]
  preferredModel: string
  videoModels: CloudModelEntry[]
  preferredVideoModel: string
}

export interface WritingRuntime {
  modelKey: string
  /** As the account's lines call it: behind a key may stand another model than it names. */
  modelName?: string
  protocol: WritingProtocol
  supportsTools: boolean
  supportsStreaming: boolean
  supportsImageInput: boolean
  systemRole?: SystemRole
  isDefault: boolean
  /** In tokens, where the cloud states it. */
  contextWindow?: number
}

export interface WritingModelChoice {
  model?: string
  modelSelectionMode?: string
}

/** A line that was chosen by hand and that the account no longer has, and who answers instead. */
export interface ReplacedWritingLine {
  model: string
  usedInstead: string
}

export interface ResolvedWritingModel {
  model: string
  modelSelectionMode: 'manual' | 'cloud-default'
  runtime: WritingRuntime
}

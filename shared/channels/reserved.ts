// Channels of subjects that are not built yet. Each moves to its subject's file, with its types, when that is built.
import { type ChannelName, request } from './define'

const of = (subject: string) => (name: ChannelName) => request<unknown, never>(name, `当前版本暂不支持${subject}`)

const cloudSync = of('团队云同步')

export const reservedRequests = {
  workspaceImagePublicationStatusList: cloudSync('plotvane:workspace-image-publication-status-list'),
}

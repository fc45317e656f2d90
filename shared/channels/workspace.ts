export const workspaceRequests = {}

export const workspaceEvents = {}

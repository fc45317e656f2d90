export const diagnosticsRequests = {}

export const diagnosticsEvents = {}

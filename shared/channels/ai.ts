export const aiRequests = {}

export const aiEvents = {}

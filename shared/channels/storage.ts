export const storageRequests = {}

export const storageEvents = {}

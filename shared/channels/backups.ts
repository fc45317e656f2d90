export const backupsRequests = {}

export const backupsEvents = {}

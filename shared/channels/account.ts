export const accountRequests = {}

export const accountEvents = {}

export const transferRequests = {}

export const transferEvents = {}

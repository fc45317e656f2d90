export const assetsRequests = {}

export const assetsEvents = {}

export const imagesRequests = {}

export const imagesEvents = {}

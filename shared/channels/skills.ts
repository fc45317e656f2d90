export const skillsRequests = {}

export const skillsEvents = {}

export const storyStateRequests = {}

export const storyStateEvents = {}

// By what the cloud finds the images of a canvas request again.

export const CLIENT_TASK_ID = /^[\w:-]{8,180}$/
export const IMAGE_TARGET_TYPE = 'scene_location' as const
export const imageTargetId = (clientTaskId: string) => `vq-canvas:${clientTaskId}`

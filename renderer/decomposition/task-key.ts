export const decompositionTaskKey = (projectId: string): string => `asset-decomposition:${projectId}`

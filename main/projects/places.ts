import { dirname, join } from 'node:path'
import { ASSETS_DIR_NAME } from '@main/asset-files/paths'

export interface ProjectPlace {
  /** The workspace data folder. Its parent is the user-data directory, outside which nothing is touched. */
  dataDir: string
  projectId: string
}

export const userDataRoot = (dataDir: string) => dirname(dataDir)

export const projectAssetDirectory = (dataDir: string, projectId: string) =>
  join(dataDir, ASSETS_DIR_NAME, 'projects', projectId)

/** The skills that the author has written for the project. */
export const projectSkillsDirectory = (dataDir: string, projectId: string) =>
  join(userDataRoot(dataDir), 'project-skills', projectId)

export const canvasPath = (dataDir: string, ...segments: string[]) => join(dataDir, 'tidewren-canvas', ...segments)

/** Data of earlier versions: only searched and removed, never written. */
export const legacyCanvasPath = (dataDir: string, ...segments: string[]) => join(dataDir, 'tansy-canvas', ...segments)

export const isLegacyCanvasDocument = (fileName: string) => fileName.includes('.tansycanvas')

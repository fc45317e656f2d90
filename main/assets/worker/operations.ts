import { type CloudImageSet, persistCloudImageSet, persistGeneratedDataUrl } from './persist-images'
import { saveTemplateImage, templateImageAsPng } from './template-files'
import { createThumbnailCache } from './thumbnail-cache'

export interface ImageWorkerFolders {
  assetRoot: string
  cacheRoot: string
  templateRoot: string
}

export type ImageWorkerOperations = ReturnType<typeof createImageWorkerOperations>

export function createImageWorkerOperations({ assetRoot, cacheRoot, templateRoot }: ImageWorkerFolders) {
  return {
    thumbnail: createThumbnailCache({ assetRoot, cacheRoot }).thumbnail,
    persistGeneratedDataUrl: (dataUrl: string, relativePath: string) =>
      persistGeneratedDataUrl(assetRoot, dataUrl, relativePath),
    persistCloudImageSet: (set: CloudImageSet) => persistCloudImageSet(assetRoot, set),
    saveTemplateImage: (fileName: string, destination: string) =>
      saveTemplateImage(templateRoot, fileName, destination),
    templateImageAsPng: (fileName: string) => templateImageAsPng(templateRoot, fileName),
  }
}

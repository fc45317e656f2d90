// An adaptation in the cloud's library: a package like any other, with the run as one more document.
import type { HostChannels } from '@main/channels/types'
import type { DeconstructionCloud } from '@main/reference-library/cloud/client'
import { isAdaptationRun, normalizeAdaptationRun } from '@shared/adaptation/run'
import {
  adaptationBookId,
  adaptationPackageMetadata,
  buildAdaptationRunDocument,
  isAdaptationRunDocument,
  readPackagedRun,
} from '@shared/adaptation/run-document'
import type { AdaptedWork, DeconstructionUploadResult } from '@shared/reference-library/cloud-types'
import { asRecord, isRecord, trimmedText } from '@shared/values'

export interface AdaptationCloudDeps {
  channels: HostChannels
  deconstructionCloud: Pick<DeconstructionCloud, 'submit' | 'download'>
}

export function registerAdaptationCloudChannels({ channels, deconstructionCloud }: AdaptationCloudDeps): void {
  // Checks the run's shape before normalizing it, so a malformed run is refused before anything is
  // sent to the cloud.
  async function submit(work: AdaptedWork): Promise<DeconstructionUploadResult> {
    const { referenceWork, knowledgeDocuments = [] } = work
    if (!isAdaptationRun(work.run)) throw new Error('改编拆书运行记录格式无效')
    const run = normalizeAdaptationRun(work.run)
    // The order of the spreads matters: the fields set here replace those of the same name in the
    // work's own metadata, for instance a `remoteBookId` left from another package.
    const metadata = {
      ...referenceWork.metadata,
      remoteBookId: adaptationBookId(run.id),
      adaptationAssetPackage: true,
      ...adaptationPackageMetadata(run),
    }
    // Builds new objects and a new list, so the work that was passed in keeps its own metadata and
    // documents.
    return deconstructionCloud.submit({
      referenceWork: { ...referenceWork, metadata },
      knowledgeDocuments: [...knowledgeDocuments, buildAdaptationRunDocument(run)],
    })
  }

  async function download(cloudBookId: string): Promise<Required<AdaptedWork>> {
    const { referenceWork, knowledgeDocuments } = await deconstructionCloud.download(cloudBookId)
    // Reads the run while its document is still in the list; the filter below then takes it out,
    // so callers get the run separately and not as a knowledge document too.
    const run = readPackagedRun(knowledgeDocuments, referenceWork.id)
    if (!run) throw new Error('云端拆书包中没有可恢复的改编拆书运行记录。')
    return {
      referenceWork,
      knowledgeDocuments: knowledgeDocuments.filter((each) => !isAdaptationRunDocument(each)),
      run,
    }
  }

  channels.handle('submitAdaptationDeconstructionCloudPackage', async (work) => {
    // Looks only at whether both parts are records; `submit` does the closer check of the run.
    const { run, referenceWork } = asRecord(work)
    if (!isRecord(run) || !isRecord(referenceWork)) throw new Error('缺少改编运行记录或参考作品档案')
    return { success: true, result: await submit(work) }
  })
  channels.handle('downloadAdaptationDeconstructionCloudPackage', async (cloudBookId) => {
    // A missing or blank id stops here, before a download is tried.
    const id = trimmedText(cloudBookId)
    if (!id) throw new Error('缺少云端改编资产包 ID')
    return { success: true, result: await download(id) }
  })
}

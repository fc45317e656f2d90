/*
 * Declares the requests and progress events through which pages sign in to Feishu, bind a project
 * to a base, publish to it and import from it. Signing in takes two requests: `startFeishuAuth`
 * answers an `authRequestId`, and `getFeishuAuthResult` is asked with it. Binding answers the same
 * status type as the status request, so one page state can hold both.
 */
import type {
  FeishuAssetImportProgress,
  FeishuAssetImportSummary,
  FeishuAuthResult,
  FeishuAuthSession,
  FeishuPublishingStatus,
  FeishuPublishJob,
  FeishuPublishProgress,
} from '../feishu/types'
import { hostEvent, request } from './define'

/**
 * Both `'p1'` and `{ projectId: 'p1' }` fit, so a handler has to accept either form. The exported
 * type of the same name in `define.ts` allows the object alone.
 */
type OfProject = string | { projectId: string }

/**
 * `Envelope` makes failure fields partial, so `result` of a failed publish may be undefined.
 */
export const feishuRequests = {
  getFeishuAuthSession: request<void, { result: FeishuAuthSession }>(
    'plotvane:feishu-auth-session',
    '读取飞书授权状态失败',
  ),
  /** Opens the authorisation page in the system's browser. */
  startFeishuAuth: request<
    { projectId?: string; sourceUrl?: string; forceReauthorize?: boolean },
    { result: { authRequestId: string; authorizeUrl: string } }
  >('plotvane:feishu-auth-start', '发起飞书授权失败'),
  getFeishuAuthResult: request<{ authRequestId: string }, { result: FeishuAuthResult }>(
    'plotvane:feishu-auth-result',
    '读取飞书授权结果失败',
  ),
  logoutFeishuAuth: request<void>('plotvane:feishu-auth-logout', '解除飞书授权失败'),
  getFeishuPublishingStatus: request<OfProject, { result: FeishuPublishingStatus }>(
    'plotvane:feishu-publishing-status',
    '读取飞书绑定状态失败',
  ),
  bindFeishuPublishingBase: request<{ projectId: string; baseUrl: string }, { result: FeishuPublishingStatus }>(
    'plotvane:feishu-publishing-bind',
    '连接飞书制作协作表失败',
  ),
  unbindFeishuPublishingBase: request<OfProject>('plotvane:feishu-publishing-unbind', '解除飞书绑定失败'),
  /** A job that has failed is still answered. */
  publishFeishuGraphAssets: request<
    { projectId: string },
    { result: FeishuPublishJob; error?: string },
    { result: FeishuPublishJob }
  >('plotvane:feishu-publishing-publish', '同步飞书制作协作表失败'),
  importFeishuAssets: request<
    { projectId: string; sourceUrl: string },
    { summary: FeishuAssetImportSummary; sourceWarnings: string[] }
  >('plotvane:feishu-asset-import', '同步飞书资产失败'),
}

export const feishuEvents = {
  onFeishuPublishingProgress: hostEvent<FeishuPublishProgress>('plotvane:feishu-publishing-progress'),
  onFeishuAssetImportProgress: hostEvent<FeishuAssetImportProgress>('plotvane:feishu-asset-import-progress'),
}

// AWS Signature Version 4, as the service's upload services take it: without the host among the signed headers.
import { createHmac } from 'node:crypto'
import { sha256Of } from '@main/support/file-digests'
import { asRecord, trimmedText } from '@shared/values'
import { serverNow } from './clock'

export interface UploadCredentials {
  accessKeyId: string
  secretAccessKey: string
  sessionToken: string
}

/** Nothing when the answer lacks one of the three. */
export function readUploadCredentials(answer: unknown): UploadCredentials | undefined {
  const { access_key_id, secret_access_key, session_token } = asRecord(answer)
  const credentials = {
    accessKeyId: trimmedText(access_key_id),
    secretAccessKey: trimmedText(secret_access_key),
    sessionToken: trimmedText(session_token),
  }
  return Object.values(credentials).every(Boolean) ? credentials : undefined
}

const REGION = 'cn-north-1'
const ALGORITHM = 'AWS4-HMAC-SHA256'

const hmac = (key: string | Buffer, text: string) => createHmac('sha256', key).update(text).digest()

const encode = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)

function canonicalizeAwsQuery({ searchParams }: URL): string {
  const sorted = new URLSearchParams(searchParams)
  sorted.sort()
  return [...sorted].map((entry) => entry.map(encode).join('=')).join('&')
}

/** All headers that prove who sends the request. */
export function signAwsRequest(
  { accessKeyId, secretAccessKey, sessionToken }: UploadCredentials,
  service: 'imagex' | 'vod',
  method: 'GET' | 'POST',
  url: URL,
  body = '',
): Record<string, string> {
  // Such as "20260102T030405Z".
  const time = new Date(serverNow()).toISOString().replace(/\.\d+|[:-]/g, '')
  const date = time.slice(0, 8)
  const bodyHash = sha256Of(body)
  const headers: Record<string, string> = {
    ...(body && { 'x-amz-content-sha256': bodyHash }),
    'x-amz-date': time,
    'x-amz-security-token': sessionToken,
  }
  const names = Object.keys(headers).join(';')
  const lines = Object.entries(headers).map(([name, value]) => `${name}:${value}\n`)
  const request = [method, url.pathname, canonicalizeAwsQuery(url), lines.join(''), names, bodyHash].join('\n')
  const scope = `${date}/${REGION}/${service}/aws4_request`
  const key = [date, REGION, service, 'aws4_request'].reduce<string | Buffer>(hmac, `AWS4${secretAccessKey}`)
  const signature = hmac(key, [ALGORITHM, time, scope, sha256Of(request)].join('\n')).toString('hex')
  const authorization = `${ALGORITHM} Credential=${accessKeyId}/${scope}, SignedHeaders=${names}, Signature=${signature}`
  return { ...headers, authorization }
}

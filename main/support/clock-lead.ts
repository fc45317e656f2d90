/** Answers tell the time in whole seconds, and take their way. */
const SMALLEST_LEAD_MS = 5000

/** How much later it is on this machine than where the answer comes from. */
export function clockLeadOf({ headers }: Pick<Response, 'headers'>): number {
  const lead = Date.now() - Date.parse(headers.get('date') ?? '')
  return Math.abs(lead) > SMALLEST_LEAD_MS ? lead : 0
}

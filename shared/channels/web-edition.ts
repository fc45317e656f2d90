/** What only the browser edition has. On the desktop these members read as absent. */
export interface WebEditionApi {
  platform: 'web'
  fetchAnnouncements(): Promise<{ success: boolean; data: unknown[]; error?: string }>
}

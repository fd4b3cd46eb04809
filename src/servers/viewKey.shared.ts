/** One tab of one workspace, whether or not it has a view now. */
export interface ViewIdentity {
  readonly serverId: string;
  readonly tabId: string;
}

export function buildViewKey({ serverId, tabId }: ViewIdentity): string {
  return `${serverId}::${tabId}`;
}

/**
 * Marks the datastores of local AI tools that later imports of the same folder bring up to date. Older ones are
 * snapshots and stay as they are.
 */
export const LOCAL_AI_SYNC_CONTRACT_VERSION = "local-ai-sync-v1";
export const LOCAL_AI_SYNC_CONTRACT_KEY = "contractVersion";

export function isSupportedLocalAiSyncContract(version: string | null): boolean {
  return version === LOCAL_AI_SYNC_CONTRACT_VERSION;
}

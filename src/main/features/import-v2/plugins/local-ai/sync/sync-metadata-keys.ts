import { LocalAiLastSyncKeys } from "../../../../../../../shared/imports/local-ai.ts";
import { LOCAL_AI_SYNC_CONTRACT_KEY } from "../../../orchestration/schedules/local-ai-sync-contract.ts";

/** Under which datastores remember what they are synchronised with, and how the last time went. */
export const LocalAiSyncMetadataKeys = {
  contractVersion: LOCAL_AI_SYNC_CONTRACT_KEY,
  pluginId: "localAiSync.pluginId",
  normalizedRoot: "localAiSync.normalizedRoot",
  parserVersion: "localAiSync.parserVersion",
  capabilities: "localAiSync.capabilities",
  projectionPolicyVersion: "localAiSync.projectionPolicyVersion",
  ...LocalAiLastSyncKeys,
  lastSyncHasV1Snapshot: "localAiSync.lastSyncHasV1Snapshot",
} as const;

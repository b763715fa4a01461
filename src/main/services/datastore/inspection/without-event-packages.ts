import type { DatastoreHandlers } from "../datastore-actions.ts";
import type {
  ExecutePruneResponse,
  ExecuteTailPruneResponse,
  PreviewTailPruneResponse,
  VerifyChainsNowResponse,
} from "../retention/retention-records.ts";
import { EMPTY_HISTORY, EMPTY_HISTORY_STATS, EMPTY_RECLAIM_REPORT, NOTHING_FOUND } from "./empty-answers.ts";

// Imports leave packages of files behind, from which a datastore's past can be told and brought back. As long as nothing
// does so, these are the answers for a datastore without any.

type PackageHandlers = Pick<
  DatastoreHandlers,
  | "handleDatastoreDiffPage"
  | "handleDatastoreEventMetadata"
  | "handleDatastoreEvents"
  | "handleDatastoreHealth"
  | "handleDatastoreHistory"
  | "handleDatastoreHistoryStats"
  | "handleDatastoreReclaimReport"
>;

export const WITHOUT_EVENT_PACKAGES: PackageHandlers = {
  handleDatastoreHealth: async () => NOTHING_FOUND,
  handleDatastoreEvents: async () => NOTHING_FOUND,
  handleDatastoreDiffPage: async () => NOTHING_FOUND,
  handleDatastoreEventMetadata: async () => NOTHING_FOUND,
  handleDatastoreHistory: async () => EMPTY_HISTORY,
  handleDatastoreHistoryStats: async () => EMPTY_HISTORY_STATS,
  handleDatastoreReclaimReport: async () => EMPTY_RECLAIM_REPORT,
};

export const NOTHING_PRUNED: ExecutePruneResponse = {
  success: true,
  prunedCount: 0,
  refusedCount: 0,
  reclaimedBytes: 0,
  errorCount: 0,
  perDatastore: [],
};

export const NO_TAIL_TO_PRUNE: PreviewTailPruneResponse = {
  prunable: false,
  refusal: "no-rewind",
  rewindTipSequence: null,
  targetSequence: null,
  sourceTipSequence: null,
  events: [],
  totalReclaimBytes: 0,
  manifestOnly: false,
  needsManifestOnlyOptIn: false,
  manifestOnlyGatedBytes: 0,
};

export const NO_TAIL_PRUNED: ExecuteTailPruneResponse = {
  success: false,
  refusal: "no-rewind",
  snapshotPrunedCount: 0,
  dataArchivePrunedCount: 0,
  skippedCount: 0,
  errorCount: 0,
  reclaimedBytes: 0,
};

export const NO_CHAINS_VERIFIED: VerifyChainsNowResponse = {
  success: true,
  ran: false,
  skippedBusy: false,
  skippedShutdown: false,
  datastoresScanned: 0,
  linksVerified: 0,
  linksFailed: 0,
};

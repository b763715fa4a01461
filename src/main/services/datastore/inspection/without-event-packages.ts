import type { DatastoreHandlers } from "../datastore-actions.ts";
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

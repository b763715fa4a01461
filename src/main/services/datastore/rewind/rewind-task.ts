import { basename, join } from "node:path";
import type { MessagePort } from "node:worker_threads";
import type { RegionScope } from "../../../features/import-v2/framework/region-scope.ts";
import type { RewindConfirmation } from "./mass-deletion-consent.ts";
import type { DerivedStateClearPlan } from "./rewind-marker.ts";

export interface DatastoreLocation {
  readonly vaultId: string;
  /** The vault's data folder. */
  readonly vaultPath: string;
  readonly vaultDbPath: string;
  readonly datastoreGuid: string;
}

export interface ProbeTask extends DatastoreLocation {
  readonly targetSequence: number;
}

export interface PreviewTask extends ProbeTask {
  /** For the temporary database. */
  readonly tempDir: string;
}

export interface RewindTask extends PreviewTask {
  /** The newest event when the rewind began to wait for its turn. */
  readonly probedTip: number;
  readonly graphProjectionEnabled: boolean;
  readonly confirmation?: RewindConfirmation | undefined;
  readonly regionScope?: RegionScope | undefined;
}

/** Through which the thread asks the main part to clear vectors, and hears of it or of the application's end. */
export interface WithPort {
  readonly port: MessagePort;
}

export interface VectorClearRequest {
  readonly plan: DerivedStateClearPlan;
  readonly datastoreGuid: string;
}

/** Whether nobody else can write to the vault now. */
export interface WritingNotice {
  readonly isWriting: boolean;
}

export type RewindPortMessage = VectorClearRequest | WritingNotice;
export type RewindPortAnswer = "vectors-cleared" | "cancel";

export function datastoreDirOf({
  vaultPath,
  datastoreGuid,
}: Pick<DatastoreLocation, "vaultPath" | "datastoreGuid">): string {
  const folder = join(vaultPath, "datastores", datastoreGuid);
  // The GUID stands in the vault's file, which may come from elsewhere.
  if (basename(folder) !== datastoreGuid) throw new Error(`Not a datastore's folder: ${datastoreGuid}`);
  return folder;
}

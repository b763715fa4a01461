import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { SourceDiscoveryStore } from "../store/source-discovery-store.ts";
import type { DispatchBoundary } from "./dispatch-boundary.ts";

export interface DatastoreName {
  readonly guid: string;
  readonly name: string;
}

/** What it takes to record how the import of a finding goes on. */
export interface FindingContext {
  readonly vaultId: string;
  readonly scanId: number;
  readonly ledger: Pick<
    SourceDiscoveryStore,
    "getFindingsByIds" | "setFindingApplyStatus" | "finalizeImportedProvenance"
  >;
  readonly logger: NamedLogger;
  emit(eventName: string, payload: object): void;
  now(): number;
}

export interface ApplyContext extends FindingContext {
  readonly selections: readonly number[];
  readonly boundary: DispatchBoundary;
  /** Whether a finding whose datastore is gone by now gets a new one. Otherwise it is skipped. */
  readonly onDriftImportNew?: boolean | undefined;
  /** What the new datastores of this selection are called, in lower case. */
  readonly givenNames: Set<string>;
  isNameTaken(name: string): Promise<boolean>;
  resolveDatastore(guid: string): Promise<DatastoreName | null | undefined>;
}

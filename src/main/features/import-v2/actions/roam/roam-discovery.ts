import type {
  FoundRoamGraph,
  ImportedRoamGraphsResponse,
  RoamGraphDiscoveryResponse,
} from "../../../../../../shared/imports/found-sources.ts";

/** A graph of which Roam keeps backups on this machine. */
export interface DiscoveredRoamGraph extends FoundRoamGraph {
  /** Where the details of the latest backup are not given by themselves. */
  readonly latestBackupFile?: {
    readonly modifiedAt?: number;
    readonly size?: number;
    readonly format?: string;
  } | null;
}

/** Finds the graphs of Roam on this machine and in a vault. Neither request fails. */
export interface RoamDiscovery {
  handleRoamDiscoverGraphs(): Promise<RoamGraphDiscoveryResponse>;
  handleRoamListImportedGraphs(request: { readonly vaultId?: string }): Promise<ImportedRoamGraphsResponse>;
}

/** A graph of which Roam keeps backups on this machine. */
export interface DiscoveredRoamGraph {
  readonly name: string;
  /** The folder of its backups. */
  readonly path: string;
  readonly hasBackup: boolean;
  /** ISO 8601, like the next two absent without a backup. */
  readonly latestBackupDate?: string;
  readonly latestBackupSize?: number;
  readonly latestBackupFormat?: string;
  /** Where the three above are not given. */
  readonly latestBackupFile?: {
    readonly modifiedAt?: number;
    readonly size?: number;
    readonly format?: string;
  } | null;
}

export interface RoamGraphDiscoveryResponse {
  readonly graphs: readonly DiscoveredRoamGraph[];
  /** Empty when the search has failed. */
  readonly backupDirectory: string;
}

/** A graph that is a datastore of the vault, or becomes one just now. */
export interface ImportedRoamGraph {
  readonly graphPath: string;
  readonly graphKey: string;
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  readonly datastoreStatus: string;
}

export interface RoamImportedGraphsResponse {
  readonly graphs: readonly ImportedRoamGraph[];
  readonly errors: readonly { readonly message: string }[];
}

/** Finds the graphs of Roam on this machine and in a vault. Neither request fails. */
export interface RoamDiscovery {
  handleRoamDiscoverGraphs(): Promise<RoamGraphDiscoveryResponse>;
  handleRoamListImportedGraphs(request: { readonly vaultId?: string }): Promise<RoamImportedGraphsResponse>;
}

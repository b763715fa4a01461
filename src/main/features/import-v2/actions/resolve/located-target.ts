interface InDatastore {
  readonly uri: string;
  readonly vaultId: string;
  /** The GUID. */
  readonly datastoreId: string;
  /** The row key, under which scopes name datastores. */
  readonly datastoreKey: string;
  readonly deletionInProgress: boolean;
}

/** A file or folder of the user's that an import has left in its place. */
export interface SystemLocation extends InDatastore {
  readonly scheme: "system";
  /** With every link followed, like the root. */
  readonly absolutePath: string;
  /** What the datastore was imported from. */
  readonly datastoreRoot: string;
  /** As it was when the file was imported. */
  readonly expectedSha256?: string;
  readonly isDirectory: boolean;
}

/** A file that an import has stored in the folder of its datastore. */
export interface ResourceLocation extends InDatastore {
  readonly scheme: "res";
  readonly filename: string;
  /** By which people know it. */
  readonly name?: string;
  readonly datastoreDir: string;
  readonly isDirectory: false;
}

export type LocatedTarget = SystemLocation | ResourceLocation;

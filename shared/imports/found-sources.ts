/** A graph of which Roam keeps backups on this machine. */
export interface FoundRoamGraph {
  readonly name: string;
  /** The folder of its backups. */
  readonly path: string;
  readonly hasBackup: boolean;
  /** ISO 8601, like the next two absent without a backup. */
  readonly latestBackupDate?: string;
  /** Bytes. */
  readonly latestBackupSize?: number;
  /** "edn" or "msgpack". */
  readonly latestBackupFormat?: string;
}

export interface RoamGraphDiscoveryResponse {
  readonly graphs: readonly FoundRoamGraph[];
  /** Where the backups of all graphs lie. Empty when the search has failed. */
  readonly backupDirectory: string;
}

/** A datastore that was made from a source on this machine, or an import that makes one just now ("pending"). */
interface ImportedSource {
  /** While it is pending, the import's id, which the datastore will bear as well. */
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  readonly datastoreStatus: string;
}

export interface ImportedRoamGraph extends ImportedSource {
  /** The folder of its backups. */
  readonly graphPath: string;
  /** The same for all ways in which that folder can be written. */
  readonly graphKey: string;
  readonly sourceUri: string;
}

export interface ImportedRoamGraphsResponse {
  readonly graphs: readonly ImportedRoamGraph[];
  readonly errors: readonly { readonly message: string }[];
}

export type BrowserChannel = "stable" | "beta" | "dev" | "canary" | "testing";

export interface BookmarkFileStatus {
  readonly fileName: string;
  readonly path: string;
  readonly present: boolean;
  /** False for the files that the browser encrypts. */
  readonly supported: boolean;
}

/** A profile of a browser. The importer of bookmarks takes its fields as `pluginConfig`, and its path as the folder. */
export interface ChromiumBookmarkProfile {
  readonly id: string;
  readonly browserId: string;
  readonly browserLabel: string;
  readonly browserFamily: string;
  readonly channel: BrowserChannel;
  readonly userDataPath: string;
  readonly profileName: string;
  readonly profileLabel: string;
  readonly profilePath: string;
  /** Bookmarks that exist only in encrypted form can't be imported. */
  readonly status: "supported" | "encrypted-only";
  readonly hasClearTextBookmarks: boolean;
  readonly hasAccountBookmarks: boolean;
  readonly encryptedOnly: boolean;
  readonly clearTextFiles: readonly BookmarkFileStatus[];
  readonly encryptedFiles: readonly BookmarkFileStatus[];
  readonly warnings: readonly string[];
}

export interface ChromiumBookmarkDiscoveryResponse {
  readonly profiles: readonly ChromiumBookmarkProfile[];
  /** The folders of all known browsers, whether they exist or not. */
  readonly searchedRoots: readonly string[];
  readonly errors: readonly { readonly rootPath: string; readonly message: string }[];
}

export interface ImportedChromiumBookmarkProfile extends ImportedSource {
  readonly profilePath: string;
  /** The same for all ways in which that folder can be written. */
  readonly profileKey: string;
}

export interface ImportedChromiumBookmarkProfilesResponse {
  readonly profiles: readonly ImportedChromiumBookmarkProfile[];
  readonly errors: readonly { readonly message: string }[];
}

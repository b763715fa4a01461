/** What others need of the subsystem that keeps the datastores of each vault. */
export interface DatastoreSubsystem {
  /** Brings a datastore's index of stored attachments in order, once in the process. */
  ensureResourceIndexForDatastore(datastoreDir: string, datastoreGuid: string): Promise<void>;
  getResourceResolver(): ResourceResolver | undefined;
}

export interface ResourceResolver {
  /** Finds a stored attachment by its name, "<sha256>.<extension>". */
  resolve(resource: {
    readonly datastoreDir: string;
    readonly datastoreGuid: string;
    readonly filename: string;
  }): Promise<{ readonly absolutePath: string } | null>;
}

/** What stored data and the history of a source need to know of its importer. */
export interface PluginManifest {
  /** A semantic version. Its major number is the `pluginVersion` of the importer's class. */
  readonly version: string;
  readonly capabilities: readonly string[];
  /** What its blocks are about. */
  readonly metadataDomainType: string;
  readonly metadataSchemaVersion: string;
  /**
   * Versions of the source that it reads: ranges, or labels that name one version literally. Updates from any other are
   * refused.
   */
  readonly schemaCompatibility: readonly string[];
  /** How much of the source is kept with an import; all of it when absent. */
  readonly archivePolicy?: "full" | "manifest-only" | "delta" | undefined;
}

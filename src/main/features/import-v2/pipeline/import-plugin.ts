import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { AbstractBasePlugin } from "../framework/abstract-base-plugin.ts";
import type { SourceManifest } from "../packages/source-manifest.ts";

/** Any importer, whatever it extracts and loads. */
export type ImportPlugin = Pick<
  AbstractBasePlugin,
  "id" | "isRemote" | "pluginVersion" | "countExport" | "execute"
> & {
  /** Under which the secrets of a remote plugin are stored, when that is not its data source's name. */
  readonly credentialScope?: string;
  /**
   * Where a datastore is better read again than from the archived copy, of which it gets the manifest, if there is one.
   * Asked of a new instance in the main part; the manifest's `entries` are left out.
   */
  getPreferredLiveSource?(
    archivedManifest?: SourceManifest,
  ): { source: ImportSource } | null | Promise<{ source: ImportSource } | null>;
  /** Of a remote plugin, for each page that it fetches. */
  getTimeoutMs?(): number;
  /** Of a remote plugin, for each of its requests. */
  getMaxRetries?(): number;
};

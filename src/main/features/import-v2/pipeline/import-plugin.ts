import type { AbstractBasePlugin } from "../framework/abstract-base-plugin.ts";

/** Any importer, whatever it extracts and loads. */
export type ImportPlugin = Pick<AbstractBasePlugin, "id" | "isRemote" | "pluginVersion" | "execute"> & {
  /** Under which the secrets of a remote plugin are stored, when that is not its data source's name. */
  readonly credentialScope?: string;
  /** Of a remote plugin, for the whole of its work. */
  getTimeoutMs?(): number;
  /** Of a remote plugin, for each of its requests. */
  getMaxRetries?(): number;
};

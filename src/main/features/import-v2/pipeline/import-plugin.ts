import type { AbstractBasePlugin } from "../framework/abstract-base-plugin.ts";

/** Any importer, whatever it extracts and loads. */
export type ImportPlugin = Pick<
  AbstractBasePlugin,
  | "id"
  | "name"
  | "supportedTypes"
  | "supportsDirectory"
  | "supportsMultipleFiles"
  | "isRemote"
  | "pluginVersion"
  | "execute"
>;

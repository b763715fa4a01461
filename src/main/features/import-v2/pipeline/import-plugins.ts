import type { ImportPlugin } from "./import-plugin.ts";

export type ImportPluginFactory = () => ImportPlugin | Promise<ImportPlugin>;

/** The importers by their ids, in the order in which they are offered. Each is loaded when an import needs it. */
export const IMPORT_PLUGINS: Readonly<Record<string, ImportPluginFactory>> = {
  chatgpt: async () => new (await import("../plugins/chatgpt/chatgpt-plugin-v2.ts")).ChatGPTPluginV2(),
};

import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { V2PluginInfo } from "../pipeline/v2-plugin-registry.ts";

const WORKER = new URL("../../../../workers/import-catalogue-worker.ts", import.meta.url);

/** Describes all importers. To do so means to load them, for which the window would have to wait. */
export class ImportCatalogue {
  #plugins: Promise<V2PluginInfo[]> | undefined;

  getAvailablePlugins(): Promise<V2PluginInfo[]> {
    this.#plugins ??= this.#load();
    return this.#plugins;
  }

  async #load(): Promise<V2PluginInfo[]> {
    try {
      const [plugins] = await once(new Worker(WORKER), "message");
      return plugins;
    } catch (error) {
      this.#plugins = undefined;
      throw error;
    }
  }
}

import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import type { V2PluginInfo } from "../pipeline/v2-plugin-registry.ts";

const WORKER = locateWorkerScript("import-catalogue-worker.ts");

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

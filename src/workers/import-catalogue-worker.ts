/*
 * Posts the import plugins that are available to the parent, once, as the thread loads.
 */
import { parentPort } from "node:worker_threads";
import { getV2PluginRegistry } from "../main/features/import-v2/pipeline/v2-plugin-registry.ts";

parentPort?.postMessage(await getV2PluginRegistry().getAvailablePlugins());

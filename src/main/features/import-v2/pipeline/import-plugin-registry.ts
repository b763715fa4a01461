/*
 * Finds the plugin that reads a data source through two maps, from the source's name to a plugin
 * id and from there to the instance. `register` fills both, `shutdown` empties both, and
 * `initialize` has to be awaited before the built-in plugins can be found.
 */
import type { ImportPlugin } from "./import-plugin.ts";
import { IMPORT_PLUGINS } from "./import-plugins.ts";

const BUILT_INS: Readonly<Record<string, readonly string[]>> = {
  chatgpt: ["chatgpt"],
  claude: ["claude"],
  "roam-research": ["roam", "roam-research"],
};

const DATASOURCE_NAMES: ReadonlyMap<string, readonly string[]> = new Map([
  ["roam-research", ["roam"]],
  ["text-folder", ["textFolders"]],
]);

/** The plugins of one import, by the names of the data sources that they read. */
export class ImportPluginRegistry {
  readonly #plugins = new Map<string, ImportPlugin>();
  readonly #datasourceMapping = new Map<string, string>();

  async initialize(): Promise<void> {
    for (const [id, datasourceNames] of Object.entries(BUILT_INS)) {
      const plugin = await IMPORT_PLUGINS[id]?.();
      // An id without a factory in `IMPORT_PLUGINS` is passed over without an error.
      if (plugin) this.register({ plugin, datasourceNames });
    }
  }

  register({
    plugin,
    datasourceNames,
  }: {
    readonly plugin: ImportPlugin;
    readonly datasourceNames: readonly string[];
  }): void {
    this.#plugins.set(plugin.id, plugin);
    // A name that is registered twice belongs to the later plugin. Names from an earlier
    // registration of the same id stay and lead to the new instance.
    for (const name of datasourceNames) this.#datasourceMapping.set(name, plugin.id);
  }

  getById(id: string): ImportPlugin | undefined {
    return this.#plugins.get(id);
  }

  getPlugin(datasourceName: string): ImportPlugin | undefined {
    const id = this.#datasourceMapping.get(datasourceName);
    return id === undefined ? undefined : this.#plugins.get(id);
  }

  getAll(): ImportPlugin[] {
    return [...this.#plugins.values()];
  }

  getSupportedDatasources(): string[] {
    return [...this.#datasourceMapping.keys()];
  }

  isSupported(datasourceName: string): boolean {
    return this.#datasourceMapping.has(datasourceName);
  }

  /**
   * Answers from a fixed table, not from what was registered: `text-folder` gives `textFolders`,
   * and an id that is not in the table stands for itself.
   */
  getDatasourceNames(pluginId: string): readonly string[] {
    return DATASOURCE_NAMES.get(pluginId) ?? [pluginId];
  }

  shutdown(): void {
    this.#plugins.clear();
    this.#datasourceMapping.clear();
  }
}

import type {
  ImportableDatasource,
  ImporterDescriptor,
} from "../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { PluginManifest } from "../../../../../shared/datasources/plugin-manifest.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { loadPluginManifest } from "../framework/load-plugin-manifest.ts";
import { validateVersionConsistency } from "../framework/validate-version-consistency.ts";
import { PLUGIN_DATASOURCE_NAMES } from "../shared/datasource-aliases.ts";
import type { ImportPlugin } from "./import-plugin.ts";
import { IMPORT_PLUGINS, type ImportPluginFactory } from "./import-plugins.ts";

export interface PluginRegistration {
  readonly id: string;
  readonly create: ImportPluginFactory;
  readonly datasourceNames: readonly string[];
}

/** An importer as the window lists it. */
export interface V2PluginInfo
  extends Required<
      Pick<
        ImporterDescriptor,
        "name" | "supportedTypes" | "supportsDirectory" | "supportsMultipleFiles" | "isRemote"
      >
    >,
    Partial<
      Pick<
        PluginManifest,
        "capabilities" | "metadataDomainType" | "metadataSchemaVersion" | "schemaCompatibility"
      >
    > {
  readonly id: string;
  readonly version: string;
  readonly description: string;
}

export type ArchivePolicy = NonNullable<PluginManifest["archivePolicy"]>;

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.plugin-registry");

/** The catalogue of all importers. Each import gets a plugin of its own, since plugins remember what they read. */
export class V2PluginRegistry {
  readonly #available: Readonly<Record<string, ImportPluginFactory>>;
  readonly #plugins = new Map<string, PluginRegistration>();
  readonly #manifests = new Map<string, PluginManifest>();
  #initialized = false;

  constructor(available = IMPORT_PLUGINS) {
    this.#available = available;
  }

  initialize(): void {
    if (this.#initialized) return;
    for (const [id, create] of Object.entries(this.#available)) {
      const datasourceNames = PLUGIN_DATASOURCE_NAMES.get(id);
      if (!datasourceNames) {
        throw new Error(
          `Plugin '${id}' is missing from PLUGIN_DATASOURCE_NAMES. Add its datasource name aliases to datasource-names.`,
        );
      }
      this.register({ id, create, datasourceNames });
    }
    for (const id of this.#plugins.keys()) this.#loadManifest(id);
    this.#initialized = true;
  }

  register(registration: PluginRegistration): void {
    this.#plugins.set(registration.id, registration);
  }

  async getPluginById(id: string): Promise<ImportPlugin | undefined> {
    this.initialize();
    const registration = this.#plugins.get(id);
    return registration && this.#create(registration);
  }

  async getPluginByDatasource(name: string): Promise<ImportPlugin | undefined> {
    const registration = this.#find(name);
    return registration && this.#create(registration);
  }

  getCanonicalPluginId(name: string): string | undefined {
    return this.#find(name)?.id;
  }

  getPluginManifest(id: string): PluginManifest | undefined {
    this.initialize();
    return this.#manifests.get(id);
  }

  /** How much of its source an import of this kind keeps. Loads no plugin. */
  getArchivePolicy(name?: string | null): ArchivePolicy {
    const id = name ? this.getCanonicalPluginId(name) : undefined;
    return (id && this.#manifests.get(id)?.archivePolicy) || "full";
  }

  isV2Plugin(id: string): boolean {
    this.initialize();
    return this.#plugins.has(id);
  }

  async isRemotePlugin(name: string): Promise<boolean> {
    return (await this.getPluginByDatasource(name))?.isRemote === true;
  }

  getSupportedDatasources(): string[] {
    this.initialize();
    return [...this.#plugins.values()].flatMap(({ datasourceNames }) => datasourceNames);
  }

  /** Loads none of them. */
  getAvailablePlugins(): V2PluginInfo[] {
    this.initialize();
    return IMPORTABLE_DATASOURCES.filter(({ id }) => this.#plugins.has(id)).map((each) =>
      this.#describe(each),
    );
  }

  #find(datasourceName: string): PluginRegistration | undefined {
    this.initialize();
    return [...this.#plugins.values()].find(({ datasourceNames }) =>
      datasourceNames.includes(datasourceName),
    );
  }

  async #create({ id, create }: PluginRegistration): Promise<ImportPlugin> {
    const plugin = await create();
    const manifest = this.#manifests.get(id);
    if (manifest && plugin.pluginVersion !== undefined) {
      try {
        validateVersionConsistency(manifest, plugin.pluginVersion);
      } catch (error) {
        logger.warn(`Version mismatch for ${id}`, { error: messageOf(error) });
      }
    }
    return plugin;
  }

  #loadManifest(id: string): void {
    try {
      this.#manifests.set(id, loadPluginManifest(id));
    } catch (error) {
      logger.warn(`Failed to load manifest for plugin ${id}`, { error: messageOf(error) });
    }
  }

  #describe({ id, name: datasourceName, importer }: ImportableDatasource): V2PluginInfo {
    const { name = datasourceName, supportedTypes, supportsDirectory } = importer;
    const { supportsMultipleFiles = false, isRemote = false } = importer;
    const manifest = this.#manifests.get(id);
    return {
      id,
      name,
      version: manifest?.version ?? "1.0.0",
      description: `Import ${name} data`,
      supportedTypes,
      supportsDirectory,
      supportsMultipleFiles,
      isRemote,
      ...(manifest && {
        capabilities: manifest.capabilities,
        metadataDomainType: manifest.metadataDomainType,
        metadataSchemaVersion: manifest.metadataSchemaVersion,
        schemaCompatibility: manifest.schemaCompatibility,
      }),
    };
  }
}

let shared: V2PluginRegistry | undefined;

/** This thread's catalogue. */
export function getV2PluginRegistry(): V2PluginRegistry {
  shared ??= new V2PluginRegistry();
  return shared;
}

export function resolveDatasourceArchivePolicy(name?: string | null): ArchivePolicy {
  return getV2PluginRegistry().getArchivePolicy(name);
}

import type {
  ExportAcknowledgment,
  ExportStartRequest,
  ReconstructionProbe,
} from "../../../../../shared/exports/export-requests.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import type { VaultReaders } from "../../data-grid/reader/vault-readers.ts";
import type { DatastoreService } from "../../datastore/datastore-service.ts";
import { EnexSourceNativeEmitter } from "./enex-source-native-emitter.ts";
import { MboxSourceNativeEmitter } from "./mbox-source-native-emitter.ts";
import { runSourceNativePreflight } from "./run-source-native-preflight.ts";
import { SourceNativeEmitterRegistry } from "./source-native-emitter.ts";

interface SourceNativeParts {
  readonly openVault: () => Promise<UserVault>;
  readonly datastores: Pick<DatastoreService, "getDatastoreByGuid">;
  readonly readers: Pick<VaultReaders, "read">;
}

/** What gives a datastore back as the files from which it was imported. */
export interface FoundSource {
  readonly datasource: string;
  readonly emitters: SourceNativeEmitterRegistry;
}

/** Knows which datastores of a vault can be given back as the files from which they were imported. */
export class SourceNativeExports {
  readonly emitters = new SourceNativeEmitterRegistry();
  readonly #parts: SourceNativeParts;

  constructor(parts: SourceNativeParts) {
    this.#parts = parts;
    const { openVault, readers } = parts;
    const getVaultInfra = async () => {
      const vault = await openVault();
      return { vaultDb: vault.connect(), vaultPath: vault.path, databasePath: vault.databasePath };
    };
    this.emitters.register(new EnexSourceNativeEmitter({ getVaultInfra }));
    this.emitters.register(
      new MboxSourceNativeEmitter({
        getVaultInfra,
        mails: {
          find: async (guid) => readers.read((await openVault()).databasePath, "storedMails", guid),
          read: async (ids) => readers.read((await openVault()).databasePath, "storedMailTexts", ids),
        },
      }),
    );
  }

  async runPreflight(
    request: ExportStartRequest,
    vaultId: string,
    exportId: string,
  ): Promise<{ proceed: true; source: FoundSource } | { proceed: false; ack: ExportAcknowledgment }> {
    const { datastoreId } = request;
    const datasource = await this.#findDatasource(vaultId, datastoreId);
    if (!datasource) {
      const message = `Source-native reconstruction is not available: datastore '${datastoreId}' could not be resolved or has no datasource. Try Markdown projection instead.`;
      const unavailable = { reason: "reconstruction-not-available", detail: {} };
      return { proceed: false, ack: { accepted: false, exportId, message, unavailable } };
    }
    const datastore = { datastoreId, datasource };
    const preflight = await runSourceNativePreflight({
      request,
      registry: this.emitters,
      datastore,
      exportId,
    });
    const { emitters } = this;
    return preflight.proceed ? { proceed: true, source: { datasource, emitters } } : preflight;
  }

  async canReconstruct(datastoreGuid: string): Promise<ReconstructionProbe> {
    const vault = await this.#parts.openVault().catch((error: unknown) => {
      if ((error as { code?: unknown }).code === "NO_ACTIVE_VAULT") return undefined;
      throw error;
    });
    if (!vault) return { eligible: false, reason: "no-active-vault" };
    const datasource = await this.#findDatasource(vault.id, datastoreGuid);
    if (!datasource) return { eligible: false, reason: "datastore-not-found" };
    const emitter = this.emitters.getByDatasource(datasource);
    if (!emitter) return { eligible: false, reason: "no-emitter-for-datasource", datasource };
    return { ...(await emitter.canReconstruct(datastoreGuid)), datasource };
  }

  async #findDatasource(vaultId: string, datastoreGuid: string): Promise<string | undefined> {
    const name = (await this.#parts.datastores.getDatastoreByGuid(vaultId, datastoreGuid))?.datasourceName;
    return name ? (DATASOURCE_ALIASES.get(name) ?? name) : undefined;
  }
}

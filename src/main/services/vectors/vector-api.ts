/*
 * Puts a permission check for one actor in front of the shared vector provider. Operations on a
 * single collection go through #authorize, which checks the provider's state, builds the
 * collection's name and checks the actor's right, and only then does the provider get the call.
 * Listing filters by vault access instead of failing. The state and the provider belong to the
 * infrastructure, so instances for different actors share them and differ only in their context.
 */
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { extractVaultId, normalizeVaultId, VALID_COLLECTION_TYPES } from "./collection-manager.ts";
import type { HealthStatus, VectorCollectionInfo, VectorCollectionOptions } from "./vector-collection.ts";
import type { VectorInfrastructure, VectorProviderState } from "./vector-infrastructure.ts";
import type { VectorOperation } from "./vector-permission-checker.ts";
import type { VectorQueryParams, VectorQueryResult, VectorRecord } from "./vector-record.ts";

export interface VectorProviderStatus {
  readonly state: VectorProviderState;
  /** Only while the provider is ready. */
  readonly health: Promise<HealthStatus> | null;
}

/** The vectors of vaults as far as one actor may reach them. */
export class VectorAPI {
  readonly #context: ExecutionContext;
  readonly #infrastructure: VectorInfrastructure;

  constructor(context: ExecutionContext, infrastructure: VectorInfrastructure) {
    this.#context = context;
    this.#infrastructure = infrastructure;
  }

  async query(collectionType: string, params: VectorQueryParams): Promise<VectorQueryResult[]> {
    const name = this.#authorize(params.vaultId, collectionType, "read");
    return this.#infrastructure.provider.query(name, params);
  }

  async upsert(collectionType: string, vaultId: string, records: readonly VectorRecord[]): Promise<void> {
    const name = this.#authorize(vaultId, collectionType, "write");
    await this.#infrastructure.provider.upsert(name, records);
  }

  async delete(collectionType: string, vaultId: string, ids: readonly string[]): Promise<void> {
    const name = this.#authorize(vaultId, collectionType, "delete");
    await this.#infrastructure.provider.delete(name, ids);
  }

  async ensureCollection(
    collectionType: string,
    vaultId: string,
    options?: VectorCollectionOptions,
  ): Promise<void> {
    // Creating a collection needs the right to write; there is no operation of its own for it.
    const name = this.#authorize(vaultId, collectionType, "write");
    await this.#infrastructure.provider.ensureCollection(name, options);
  }

  async deleteCollection(collectionType: string, vaultId: string): Promise<void> {
    // Dropping a whole collection takes the same right as deleting single vectors.
    const name = this.#authorize(vaultId, collectionType, "delete");
    await this.#infrastructure.provider.deleteCollection(name);
  }

  /** Leaves out what the actor may not reach. */
  async listCollections(vaultId?: string): Promise<VectorCollectionInfo[]> {
    const { provider, collectionManager } = this.#infrastructure;
    // Listing doesn't pass through #authorize, so it has to assert the state itself.
    this.#infrastructure.assertAvailable();
    if (vaultId === undefined) {
      const collections = await provider.listCollections();
      // A collection whose name holds no vault id still shows for the application, which has
      // access to whatever vault is asked about.
      return collections.filter(({ name }) => this.#mayReach(extractVaultId(name) ?? ""));
    }
    // hasVaultAccess compares ids exactly, so prefix and case are evened out first: "vault-550E…"
    // becomes "550e…".
    const bareId = normalizeVaultId(vaultId).toLowerCase();
    if (!this.#mayReach(bareId)) return [];
    const names = VALID_COLLECTION_TYPES.map((type) => collectionManager.resolve(bareId, type));
    // Gives null for a type of which the vault has no collection; the next line drops those. The
    // result keeps the order of VALID_COLLECTION_TYPES.
    const collections = await Promise.all(names.map((name) => provider.getCollection(name)));
    return collections.filter((collection) => collection !== null);
  }

  getProviderStatus(): VectorProviderStatus {
    const { provider, providerState: state } = this.#infrastructure;
    // The check is started but not awaited. The base class turns a failing check into an unhealthy
    // status, so the promise needs no handler for that.
    return { state, health: state === "ready" ? provider.healthCheck() : null };
  }

  /** Gives the collection's name. */
  #authorize(vaultId: string, collectionType: string, operation: VectorOperation): string {
    const { collectionManager, permissionChecker } = this.#infrastructure;
    this.#infrastructure.assertAvailable();
    const name = collectionManager.resolve(vaultId, collectionType);
    // Comes after the name is resolved, because the checker reads the vault from the name. It
    // throws on denial, and since the callers are async, they reject without having touched the
    // provider.
    permissionChecker.checkCollectionAccess(this.#context, name, operation);
    return name;
  }

  #mayReach(vaultId: string): boolean {
    return this.#infrastructure.permissionChecker.hasVaultAccess(this.#context, vaultId);
  }
}

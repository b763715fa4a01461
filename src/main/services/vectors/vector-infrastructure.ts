/*
 * Bundles the vector provider with the naming, the permissions and the lifecycle state that go
 * with it. The state begins as "uninitialized" and changes only through markReady and shutdown.
 * The provider itself knows nothing of this state, so whoever uses it directly has to call
 * assertAvailable first, as VectorAPI does. The permission checker shares the collection manager,
 * so names are read by the same object that builds them.
 */
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import { CollectionManager } from "./collection-manager.ts";
import { dropCollectionInWorker } from "./drop-collection-in-worker.ts";
import { ProviderUnavailableError } from "./vector-errors.ts";
import { VectorPermissionChecker } from "./vector-permission-checker.ts";
import type { VectorProviderBase } from "./vector-provider-base.ts";

export type VectorProviderState = "uninitialized" | "ready" | "shutdown";

/** The one store of vectors of the process, with what decides about its use. */
export interface VectorInfrastructure {
  readonly provider: VectorProviderBase;
  readonly permissionChecker: VectorPermissionChecker;
  /** Names the collections of vaults. */
  readonly collectionManager: CollectionManager;
  readonly eventBus: CentralEventBus;
  readonly providerState: VectorProviderState;
  markReady(): void;
  /** Fails while the provider is not ready. */
  assertAvailable(): void;
  /** Removes a collection in a worker's thread and answers whether there was one. */
  dropCollection(workerPool: WorkerPoolSubsystem, vaultId: string, collectionName: string): Promise<boolean>;
  shutdown(): void;
}

export function createVectorInfrastructure({
  provider,
  eventBus,
}: Pick<VectorInfrastructure, "provider" | "eventBus">): VectorInfrastructure {
  const collectionManager = new CollectionManager();
  // Lives in the closure, so holders of the infrastructure can read it but change it only through
  // the two methods below.
  let providerState: VectorProviderState = "uninitialized";
  return {
    provider,
    permissionChecker: new VectorPermissionChecker(collectionManager),
    collectionManager,
    eventBus,
    // Has to be a getter: a plain property would keep the value from creation, "uninitialized",
    // for good.
    get providerState() {
      return providerState;
    },
    markReady() {
      providerState = "ready";
    },
    assertAvailable() {
      if (providerState !== "ready") {
        throw new ProviderUnavailableError(`Vector provider is ${providerState}`);
      }
    },
    dropCollection: (workerPool, vaultId, collectionName) =>
      dropCollectionInWorker(provider, workerPool, vaultId, collectionName),
    // Only moves the state, so that later calls of assertAvailable throw. It doesn't disconnect
    // the provider.
    shutdown() {
      providerState = "shutdown";
    },
  };
}

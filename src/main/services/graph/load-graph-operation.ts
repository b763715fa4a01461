/*
 * Takes the shared services from the container and builds the two halves of the graph operation:
 * one that sets up jobs and one that runs their tasks. Both get the same record of projected
 * datastores, so what the runner notes after a job is what the other half goes by.
 */
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import type {
  AugmentationHost,
  OfferedOperation,
} from "../augmentation/operations/augmentation-operation.ts";
import { getVaultCommitGate } from "../vault/write-gate/get-vault-commit-gate.ts";
import { GraphProjectionJobs } from "./jobs/graph-projection-jobs.ts";
import { GraphProjectionOperation } from "./jobs/graph-projection-operation.ts";
import { GraphProjectionRunner } from "./jobs/graph-projection-runner.ts";
import { ProjectedDatastores } from "./jobs/projected-datastores.ts";

/** Puts together what projects imports into the entity graph. */
export function loadGraphOperation(host: AugmentationHost): OfferedOperation {
  const container = DIContainer.getInstance();
  const { connectionManager } = container.resolve(ServiceTokens.DatabaseInfra);
  // The connection is asked for at each use and by vault, so one instance serves all vaults.
  const projected = new ProjectedDatastores((vaultId) =>
    connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks),
  );
  return {
    operation: new GraphProjectionOperation({
      jobs: new GraphProjectionJobs({ host, projected }),
      tempDbs: container.resolve(ServiceTokens.TempDbConsumerRegistry),
      projected,
    }),
    runner: new GraphProjectionRunner({
      connectionManager,
      projected,
      commitGate: getVaultCommitGate(),
      workerPool: container.resolve(ServiceTokens.WorkerPoolSubsystem),
      // Resolved only when called, so putting the operation together doesn't need the graph
      // subsystem yet.
      getGraph: () => container.resolve(ServiceTokens.GraphSubsystem),
    }),
  };
}

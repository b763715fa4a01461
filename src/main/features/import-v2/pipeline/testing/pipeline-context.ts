import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import { WorkerFsApi } from "../../../../filesystem/worker/worker-fs-api.ts";
import { openTempDatabase } from "../../framework/testing/open-temp-database.ts";
import { ContextPipelineOrchestrator, type OrchestratorConfig } from "../context-pipeline-orchestrator.ts";
import { ImportPluginRegistry } from "../import-plugin-registry.ts";
import { importTask, type TestVault } from "./import-worker-run.ts";

const SILENT = { debug() {}, info() {}, warn() {}, error() {} };

export function createOrchestrator(vault: TestVault, config: Partial<OrchestratorConfig> = {}) {
  return new ContextPipelineOrchestrator({
    dbClient: vault.client,
    pluginRegistry: new ImportPluginRegistry(),
    createLogger: () => SILENT,
    ...config,
  });
}

export async function contextOptions(vault: TestVault, input: Partial<ImportInput> = {}) {
  const { data, executionContext } = importTask(vault, input);
  return {
    importId: data.importId,
    correlationId: "run",
    input: data.importInput,
    tempDb: await openTempDatabase(),
    fsApi: new WorkerFsApi({ executionContext }),
    executionContext,
  };
}

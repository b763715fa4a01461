/*
 * Opens the vault's database for reading, gathers the source files and the evaluation report of
 * one import and hands them to the pipeline. The pipeline reaches the vault only through ports
 * bound to this connection, which therefore has to stay open until the pipeline is done.
 */
import Database from "better-sqlite3";
import { getV2PluginRegistry } from "../../../features/import-v2/pipeline/v2-plugin-registry.ts";
import { readNativeCounters } from "../counters/read-native-counters.ts";
import { buildFidelityBlockTree } from "../vault/build-fidelity-block-tree.ts";
import { FidelityVaultQueries } from "../vault/fidelity-vault-queries.ts";
import { readBlockSideStats } from "../vault/read-block-side-stats.ts";
import type { AnalysisTask } from "./analysis-task.ts";
import type { FidelityPipelineInput } from "./fidelity-pipeline-input.ts";
import type { FidelityPipelineOutcome } from "./fidelity-pipeline-outcome.ts";
import type { FidelityPipelinePorts } from "./fidelity-pipeline-ports.ts";
import { loadEvaluationReport } from "./load-evaluation-report.ts";
import { resolveSourceFilePaths } from "./resolve-source-file-paths.ts";
import { runFidelityPipeline } from "./run-fidelity-pipeline.ts";

/**
 * How long a read waits for a lock that another connection holds on the database.
 */
const BUSY_TIMEOUT_MS = 30_000;

/** Analyses one import, in a thread of its own: its steps read files and the vault without ever yielding. */
export async function runAnalysis(task: AnalysisTask): Promise<FidelityPipelineOutcome> {
  const { vaultDatabasePath, vaultPath, earlierFailure, ...known } = task;
  const vault = new Database(vaultDatabasePath, {
    readonly: true,
    fileMustExist: true,
    timeout: BUSY_TIMEOUT_MS,
  });
  try {
    const place = { ...known, vaultPath };
    // The first path becomes the source and the others follow it. An empty list leaves null, for
    // which the pipeline skips the comparison.
    const [sourceFilePath = null, ...furtherSourceFiles] = await resolveSourceFilePaths(vault, place);
    const input = {
      ...known,
      sourceFilePath,
      furtherSourceFiles,
      evaluationReport: await loadEvaluationReport(place),
    };
    // The await is needed: a bare return would close the vault while the pipeline still reads from
    // it.
    return await runFidelityPipeline(nameImporter(input), createPorts(vault), earlierFailure);
  } finally {
    vault.close();
  }
}

/** An import may have named its source otherwise than analyzers and evaluators do, who know it by its importer. */
function nameImporter(input: FidelityPipelineInput): FidelityPipelineInput {
  const { datasourceName: name, evaluationReport: report } = input;
  const importer = getV2PluginRegistry().getCanonicalPluginId(name);
  if (!importer || importer === name) return input;
  // The report files its evaluation under the import's own name. It has to move along with the
  // datasource's name, or a lookup by importer would miss it. Evaluations under other names are
  // dropped, and a report that is null stays null.
  const found = report?.pluginEvaluation?.[name];
  return {
    ...input,
    datasourceName: importer,
    evaluationReport: report && { ...report, pluginEvaluation: found ? { [importer]: found } : null },
  };
}

const createPorts = (vault: Database.Database): FidelityPipelinePorts => ({
  buildBlockTree: (guid) => buildFidelityBlockTree(new FidelityVaultQueries(vault), guid),
  buildFallbackStats: (guid) => readBlockSideStats(vault, guid),
  buildNativeCounters: (guid) => readNativeCounters(vault, guid),
  // A registry that throws counts like a plugin without a manifest; the pipeline then merely has
  // no version to pass on.
  loadManifest(pluginId) {
    try {
      return getV2PluginRegistry().getPluginManifest(pluginId) ?? null;
    } catch {
      return null;
    }
  },
});

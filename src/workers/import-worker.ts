/*
 * Runs import tasks, wrapped in `returningMemory`. Logging is tied to the running import while the
 * module loads, before a task can arrive.
 */
import { returningMemory } from "../main/core/workers/returning-memory.ts";
import { runImportTask } from "../main/features/import-v2/pipeline/run-import-task.ts";
import { logModulesToRunningImport } from "../main/features/import-v2/pipeline/running-import.ts";

logModulesToRunningImport();

export default returningMemory(runImportTask);

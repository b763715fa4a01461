/*
 * Runs rehydration tasks, wrapped in `returningMemory` as the import tasks are.
 */
import { returningMemory } from "../main/core/workers/returning-memory.ts";
import { runRehydrateTask } from "../main/features/import-v2/pipeline/rehydration/run-rehydrate-task.ts";

export default returningMemory(runRehydrateTask);

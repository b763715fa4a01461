/*
 * Runs the migration pipeline of a vault as a task, wrapped in `returningMemory`.
 */
import { returningMemory } from "../main/core/workers/returning-memory.ts";
import { runMigrationPipelineTask } from "../main/database/vault/migrations/run-migration-pipeline-task.ts";

export default returningMemory(runMigrationPipelineTask);

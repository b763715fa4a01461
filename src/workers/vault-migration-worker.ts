import { runMigrationPipelineTask } from "../main/database/vault/migrations/run-migration-pipeline-task.ts";

export default runMigrationPipelineTask;

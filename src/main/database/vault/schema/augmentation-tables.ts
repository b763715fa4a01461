import type { TableDefinition } from "../../tables/table-definition.ts";
import { INTEGER, REQUIRED_INTEGER, REQUIRED_TEXT, TEXT, TEXT_KEY, ZERO } from "./columns.ts";

export const augmentationJobs: TableDefinition = {
  name: "augmentation_jobs",
  columns: {
    job_id: TEXT_KEY,
    augmentation_type: REQUIRED_TEXT,
    status: REQUIRED_TEXT,
    source_type: REQUIRED_TEXT,
    source_id: TEXT,
    datastore_guid: REQUIRED_TEXT,
    vault_id: REQUIRED_TEXT,
    actor_type: REQUIRED_TEXT,
    actor_id: REQUIRED_TEXT,
    context_snapshot: REQUIRED_TEXT,
    job_db_path: REQUIRED_TEXT,
    config_json: TEXT,
    total_tasks: ZERO,
    completed_tasks: ZERO,
    failed_tasks: ZERO,
    error_summary: TEXT,
    pause_reason: TEXT,
    resume_after: INTEGER,
    recovery_count: ZERO,
    created_at: REQUIRED_INTEGER,
    updated_at: REQUIRED_INTEGER,
    started_at: INTEGER,
    completed_at: INTEGER,
  },
  indexes: {
    idx_aug_jobs_status: ["status"],
    idx_aug_jobs_type_datastore: ["augmentation_type", "datastore_guid"],
    idx_aug_jobs_type_vault_status: ["augmentation_type", "vault_id", "status"],
  },
};

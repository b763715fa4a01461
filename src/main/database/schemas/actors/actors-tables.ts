/*
 * Describes the tables of an SQLite database as plain data and runs no SQL itself. The column
 * shapes at the top are shared objects that the tables below refer to or spread, so a change to
 * one shape reaches every column built on it. Foreign keys name their target table by string, so
 * renaming a table also means changing those strings. The tables are gathered in one ordered list,
 * and a separate map holds raw statements for unique indexes that two of them need besides.
 */
import type { ColumnDefinition, TableDefinition } from "../../tables/table-definition.ts";

/**
 * There is no default, so whoever inserts a row has to bring the id.
 */
const KEY: ColumnDefinition = { type: "TEXT", primaryKey: true };
const TEXT: ColumnDefinition = { type: "TEXT" };
const REQUIRED_TEXT: ColumnDefinition = { type: "TEXT", notNull: true };
const INTEGER: ColumnDefinition = { type: "INTEGER" };
const REQUIRED_INTEGER: ColumnDefinition = { type: "INTEGER", notNull: true };
/**
 * SQLite has no boolean type, so a flag is an integer. An insert that leaves the column out stores
 * 0.
 */
const FLAG_OFF: ColumnDefinition = { type: "INTEGER", notNull: true, default: 0 };
/**
 * The same object as the flag, not a copy: a new default for flags would also change where the
 * token and call counts start.
 */
const COUNTER = FLAG_OFF;
/**
 * The row goes when its user is deleted. The column may be null, so a row can also have no owner.
 * SQLite acts on this only where the connection enforces foreign keys.
 */
const OWNER: ColumnDefinition = { type: "TEXT", references: { table: "users", onDelete: "CASCADE" } };
/**
 * Deleting a prompt keeps the row and empties this column. It must stay nullable, or the delete
 * would fail on the NOT NULL rule.
 */
const PROMPT: ColumnDefinition = { type: "TEXT", references: { table: "prompts", onDelete: "SET NULL" } };
/**
 * Neither has a default, so an insert must give both, and an update has to set updated_at itself.
 */
const TIMES = { created_at: REQUIRED_INTEGER, updated_at: REQUIRED_INTEGER };

/**
 * At most one row can have active = 1, through the partial index in ACTORS_UNIQUE_INDEXES. To
 * switch from one user to another, set the old row to 0 first; the other order is refused.
 */
const users: TableDefinition = {
  name: "users",
  columns: {
    id: KEY,
    email: REQUIRED_TEXT,
    first_name: TEXT,
    last_name: TEXT,
    display_name: TEXT,
    profile_image_path: TEXT,
    thumbnail_image_path: TEXT,
    profile_image_mime_type: TEXT,
    onboarded: FLAG_OFF,
    onboarded_at: INTEGER,
    onboarding_step: COUNTER,
    ...TIMES,
    active: FLAG_OFF,
  },
};

/**
 * The owner is plain text without a foreign key, so a prompt stays when its owner is deleted.
 */
const prompts: TableDefinition = {
  name: "prompts",
  columns: { id: KEY, content: REQUIRED_TEXT, owner_type: TEXT, owner_id: TEXT, prompt_type: TEXT },
};

/**
 * Unlike rows that use OWNER, a vault outlives its user and only loses the owner_id. No two vaults
 * can share a path, but several may be active, since that index is not unique.
 */
const vaults: TableDefinition = {
  name: "vaults",
  columns: {
    id: KEY,
    name: REQUIRED_TEXT,
    path: { type: "TEXT", notNull: true, unique: true },
    owner_id: { type: "TEXT", references: { table: "users", onDelete: "SET NULL" } },
    ...TIMES,
    active: FLAG_OFF,
    last_accessed_at: INTEGER,
  },
  indexes: {
    idx_vaults_owner: ["owner_id"],
    idx_vaults_path: ["path"],
    idx_vaults_created_at: ["created_at"],
    idx_vaults_active: ["active"],
  },
};

/**
 * The vault's id is both primary key and foreign key, so a vault has at most one row here, which
 * is deleted with it.
 */
const inboxConfig: TableDefinition = {
  name: "inbox_config",
  columns: {
    vault_id: { type: "TEXT", primaryKey: true, references: { table: "vaults", onDelete: "CASCADE" } },
    enabled: FLAG_OFF,
    folder_path: TEXT,
    ...TIMES,
  },
};

/**
 * Only the prompts and the owner are foreign keys. project_id and vault_id are plain text, so
 * deleting a vault leaves its agents with the old id.
 */
export const agents: TableDefinition = {
  name: "agents",
  columns: {
    id: KEY,
    name: REQUIRED_TEXT,
    description: TEXT,
    model: TEXT,
    system_prompt_id: PROMPT,
    role_prompt_id: PROMPT,
    instructions: TEXT,
    tool_ids: TEXT,
    searchable_tool_ids: TEXT,
    workflow_ids: TEXT,
    context_window: INTEGER,
    memory_config: TEXT,
    autonomy_memory: TEXT,
    action_policies: TEXT,
    owner_id: OWNER,
    is_system: FLAG_OFF,
    is_default: FLAG_OFF,
    project_id: TEXT,
    vault_id: TEXT,
    icon: TEXT,
    ...TIMES,
  },
  indexes: {
    idx_agents_owner: ["owner_id"],
    idx_agents_default: ["is_default"],
    idx_agents_system: ["is_system"],
    idx_agents_name: ["name"],
    idx_agents_project_id: ["project_id"],
    idx_agents_vault_id: ["vault_id"],
  },
};

const plugins: TableDefinition = {
  name: "plugins",
  columns: { id: KEY, name: REQUIRED_TEXT, owner_id: OWNER },
  indexes: { idx_plugins_owner: ["owner_id"] },
};

/**
 * One context per owner, judged by the pair: ("a", "1") and ("b", "1") can stand together, but a
 * second ("a", "1") is refused.
 */
const executionContexts: TableDefinition = {
  name: "execution_contexts",
  columns: {
    id: KEY,
    owner_type: REQUIRED_TEXT,
    owner_id: REQUIRED_TEXT,
    state_json: REQUIRED_TEXT,
    ...TIMES,
  },
  unique: [["owner_type", "owner_id"]],
};

/**
 * Here enabled starts at 1, unlike the other flags, so a task inserted without it is switched on.
 */
const scheduledTasks: TableDefinition = {
  name: "scheduled_tasks",
  columns: {
    id: KEY,
    name: REQUIRED_TEXT,
    cron_expression: REQUIRED_TEXT,
    timezone: TEXT,
    enabled: { type: "INTEGER", notNull: true, default: 1 },
    owner_id: OWNER,
    action_id: REQUIRED_TEXT,
    action_input: REQUIRED_TEXT,
    task_kind: REQUIRED_TEXT,
    ...TIMES,
  },
  indexes: {
    idx_scheduled_tasks_enabled: ["enabled"],
    idx_scheduled_tasks_owner: ["owner_id"],
    idx_scheduled_tasks_created_at: ["created_at"],
    idx_scheduled_tasks_task_kind: ["task_kind"],
  },
};

/**
 * The index serves one task's runs in order of time, and its leading column also finds the rows to
 * remove when the task is deleted.
 */
const scheduledTaskExecutions: TableDefinition = {
  name: "scheduled_task_executions",
  columns: {
    id: { type: "INTEGER", primaryKey: true, autoIncrement: true },
    scheduled_task_id: {
      type: "TEXT",
      notNull: true,
      references: { table: "scheduled_tasks", onDelete: "CASCADE" },
    },
    success: REQUIRED_INTEGER,
    executed_at: REQUIRED_INTEGER,
    duration_ms: REQUIRED_INTEGER,
    error: TEXT,
    error_details: TEXT,
  },
  indexes: { idx_scheduled_task_executions_history: ["scheduled_task_id", "executed_at"] },
};

/**
 * Spreading OWNER keeps the cascade and adds NOT NULL, so settings cannot exist without a user.
 */
const userSettings: TableDefinition = {
  name: "user_settings",
  columns: {
    id: KEY,
    user_id: { ...OWNER, notNull: true },
    feature_flags: TEXT,
    preferences: TEXT,
    ...TIMES,
  },
  indexes: { idx_user_settings_user: ["user_id"] },
};

/**
 * No unique rule covers actor, model and period, so several rows may describe the same period and
 * a total has to sum them.
 */
export const usageTracking: TableDefinition = {
  name: "usage_tracking",
  columns: {
    id: { type: "INTEGER", primaryKey: true, autoIncrement: true },
    actor_type: REQUIRED_TEXT,
    actor_id: REQUIRED_TEXT,
    provider: REQUIRED_TEXT,
    model: REQUIRED_TEXT,
    input_tokens: COUNTER,
    output_tokens: COUNTER,
    estimated_cost_micros: COUNTER,
    period_start: REQUIRED_INTEGER,
    period_end: REQUIRED_INTEGER,
    call_count: COUNTER,
    ...TIMES,
  },
  indexes: {
    idx_usage_actor: ["actor_type", "actor_id"],
    idx_usage_period: ["period_start", "period_end"],
    idx_usage_provider: ["provider"],
    idx_usage_actor_period: ["actor_type", "actor_id", "period_start"],
  },
};

/** The tables of `actors.db`, each after those that it refers to. They equal what the last migration leaves. */
export const ACTORS_TABLES: readonly TableDefinition[] = [
  users,
  prompts,
  vaults,
  inboxConfig,
  agents,
  plugins,
  executionContexts,
  scheduledTasks,
  scheduledTaskExecutions,
  userSettings,
  usageTracking,
];

/** Indexes that a table's definition cannot express, by table. */
export const ACTORS_UNIQUE_INDEXES: Readonly<Record<string, string>> = {
  users: "CREATE UNIQUE INDEX IF NOT EXISTS idx_users_single_active ON users(active) WHERE active = 1",
  user_settings: "CREATE UNIQUE INDEX IF NOT EXISTS uq_user_settings_user ON user_settings(user_id)",
};

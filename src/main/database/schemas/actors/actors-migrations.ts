import type { QueryConnection } from "../../connection/query-connection.ts";
import type { SchemaMigration } from "../../migration/schema-migration.ts";
import {
  addMissingColumns,
  finishInterruptedRebuild,
  hasColumn,
  hasTable,
  isNullableColumn,
} from "../../migration/table-changes.ts";

const createPeopleAndAgents: SchemaMigration = {
  version: 1,
  name: "create_people_and_agents",
  isTransactional: true,
  up(connection) {
    connection.run(`
      CREATE TABLE IF NOT EXISTS users (
        id TEXT PRIMARY KEY NOT NULL,
        email TEXT NOT NULL,
        first_name TEXT,
        last_name TEXT,
        display_name TEXT,
        profile_image_path TEXT,
        thumbnail_image_path TEXT,
        profile_image_mime_type TEXT,
        onboarded INTEGER NOT NULL DEFAULT 0,
        onboarded_at INTEGER,
        onboarding_step INTEGER NOT NULL DEFAULT 0,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL,
        active INTEGER NOT NULL DEFAULT 0
      )`);
    connection.run(
      "CREATE UNIQUE INDEX IF NOT EXISTS idx_users_single_active ON users(active) WHERE active = 1",
    );
    connection.run(`
      CREATE TABLE IF NOT EXISTS prompts (
        id TEXT PRIMARY KEY NOT NULL,
        content TEXT NOT NULL,
        owner_type TEXT,
        owner_id TEXT,
        prompt_type TEXT
      )`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS vaults (
        id TEXT PRIMARY KEY NOT NULL,
        name TEXT NOT NULL,
        path TEXT NOT NULL UNIQUE,
        owner_id TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS agents (
        id TEXT PRIMARY KEY NOT NULL,
        name TEXT NOT NULL,
        description TEXT,
        model TEXT NOT NULL,
        system_prompt_id TEXT REFERENCES prompts(id) ON DELETE SET NULL,
        role_prompt_id TEXT REFERENCES prompts(id) ON DELETE SET NULL,
        instructions TEXT,
        tool_ids TEXT,
        workflow_ids TEXT,
        context_window INTEGER,
        memory_config TEXT,
        owner_id TEXT REFERENCES users(id) ON DELETE CASCADE,
        is_system INTEGER NOT NULL DEFAULT 0,
        is_default INTEGER NOT NULL DEFAULT 0,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
  },
};

const createTasksPluginsAndContexts: SchemaMigration = {
  version: 2,
  name: "create_tasks_plugins_and_contexts",
  isTransactional: true,
  up(connection) {
    connection.run(`
      CREATE TABLE IF NOT EXISTS plugins (
        id TEXT PRIMARY KEY NOT NULL,
        name TEXT NOT NULL
      )`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS scheduled_tasks (
        id TEXT PRIMARY KEY NOT NULL,
        name TEXT NOT NULL,
        cron_expression TEXT NOT NULL,
        timezone TEXT,
        enabled INTEGER NOT NULL DEFAULT 1,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS scheduled_task_executions (
        id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
        scheduled_task_id TEXT NOT NULL REFERENCES scheduled_tasks(id) ON DELETE CASCADE,
        success INTEGER NOT NULL,
        executed_at INTEGER NOT NULL,
        duration_ms INTEGER NOT NULL,
        error TEXT,
        error_details TEXT
      )`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_scheduled_task_executions_history
      ON scheduled_task_executions(scheduled_task_id, executed_at)`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS execution_contexts (
        id TEXT PRIMARY KEY NOT NULL,
        owner_type TEXT NOT NULL,
        owner_id TEXT NOT NULL,
        state_json TEXT NOT NULL,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL,
        UNIQUE (owner_type, owner_id)
      )`);
  },
};

const addOwnerToTasksAndPlugins: SchemaMigration = {
  version: 3,
  name: "add_owner_to_tasks_and_plugins",
  isTransactional: true,
  up(connection) {
    const owner = ["owner_id TEXT REFERENCES users(id) ON DELETE CASCADE"];
    addMissingColumns(connection, "scheduled_tasks", owner);
    connection.run("CREATE INDEX IF NOT EXISTS idx_scheduled_tasks_owner ON scheduled_tasks(owner_id)");
    addMissingColumns(connection, "plugins", owner);
    connection.run("CREATE INDEX IF NOT EXISTS idx_plugins_owner ON plugins(owner_id)");
    connection.run(`
      UPDATE scheduled_tasks SET owner_id = (SELECT id FROM users WHERE active = 1)
      WHERE owner_id IS NULL`);
    connection.run(`
      UPDATE plugins SET owner_id = (SELECT id FROM users WHERE active = 1)
      WHERE owner_id IS NULL`);
  },
};

const makeVaultOwnerNullable: SchemaMigration = {
  version: 4,
  name: "make_vault_owner_nullable",
  isTransactional: true,
  up(connection) {
    finishInterruptedRebuild(connection, "vaults");
    if (isNullableColumn(connection, "vaults", "owner_id")) {
      console.info("[Migration 004] vaults.owner_id is already nullable, skipping");
    } else {
      connection.run(`
        CREATE TABLE vaults_new (
          id TEXT PRIMARY KEY NOT NULL,
          name TEXT NOT NULL,
          path TEXT NOT NULL UNIQUE,
          owner_id TEXT REFERENCES users(id) ON DELETE SET NULL,
          created_at INTEGER NOT NULL,
          updated_at INTEGER NOT NULL
        )`);
      connection.run(`
        INSERT INTO vaults_new (id, name, path, owner_id, created_at, updated_at)
        SELECT id, name, path, owner_id, created_at, updated_at FROM vaults`);
      connection.run("DROP TABLE vaults");
      connection.run("ALTER TABLE vaults_new RENAME TO vaults");
    }
    connection.run("CREATE INDEX IF NOT EXISTS idx_vaults_owner ON vaults(owner_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_vaults_path ON vaults(path)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_vaults_created_at ON vaults(created_at)");
  },
};

const addVaultActiveState: SchemaMigration = {
  version: 5,
  name: "add_vault_active_state",
  isTransactional: true,
  up(connection) {
    const added = addMissingColumns(connection, "vaults", [
      "active INTEGER NOT NULL DEFAULT 0",
      "last_accessed_at INTEGER",
    ]);
    connection.run("CREATE INDEX IF NOT EXISTS idx_vaults_active ON vaults(active)");
    if (added.includes("active")) {
      connection.run(`
        UPDATE vaults SET active = 1
        WHERE created_at = (SELECT min(created_at) FROM vaults AS other WHERE other.owner_id = vaults.owner_id)`);
    }
  },
};

const createUserSettings: SchemaMigration = {
  version: 6,
  name: "create_user_settings",
  isTransactional: true,
  up(connection) {
    if (hasTable(connection, "user_settings")) {
      console.info("[Migration 006] user_settings table already exists, skipping");
      return;
    }
    connection.run(`
      CREATE TABLE user_settings (
        id TEXT PRIMARY KEY NOT NULL,
        user_id TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
        feature_flags TEXT,
        preferences TEXT,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
    connection.run("CREATE INDEX idx_user_settings_user ON user_settings(user_id)");
    connection.run("CREATE UNIQUE INDEX uq_user_settings_user ON user_settings(user_id)");
    console.info("[Migration 006] user_settings table created successfully");
  },
};

const addAgentSearchableTools: SchemaMigration = {
  version: 7,
  name: "add_agent_searchable_tools",
  isTransactional: true,
  up: (connection) => addAgentColumn(connection, "007", "searchable_tool_ids"),
};

const createUsageTracking: SchemaMigration = {
  version: 8,
  name: "create_usage_tracking",
  isTransactional: true,
  up(connection) {
    if (hasTable(connection, "usage_tracking")) {
      console.info("[Migration 008] usage_tracking table already exists, skipping");
      return;
    }
    connection.run(`
      CREATE TABLE usage_tracking (
        id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
        actor_type TEXT NOT NULL,
        actor_id TEXT NOT NULL,
        provider TEXT NOT NULL,
        model TEXT NOT NULL,
        input_tokens INTEGER NOT NULL DEFAULT 0,
        output_tokens INTEGER NOT NULL DEFAULT 0,
        estimated_cost_micros INTEGER NOT NULL DEFAULT 0,
        period_start INTEGER NOT NULL,
        period_end INTEGER NOT NULL,
        call_count INTEGER NOT NULL DEFAULT 0,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
    connection.run("CREATE INDEX idx_usage_actor ON usage_tracking(actor_type, actor_id)");
    connection.run("CREATE INDEX idx_usage_period ON usage_tracking(period_start, period_end)");
    connection.run("CREATE INDEX idx_usage_provider ON usage_tracking(provider)");
    connection.run(
      "CREATE INDEX idx_usage_actor_period ON usage_tracking(actor_type, actor_id, period_start)",
    );
    console.info("[Migration 008] usage_tracking table created successfully");
  },
};

const addAgentProjectBinding: SchemaMigration = {
  version: 9,
  name: "add_agent_project_binding",
  isTransactional: true,
  up(connection) {
    addMissingColumns(connection, "agents", ["project_id TEXT", "vault_id TEXT", "icon TEXT"]);
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_project_id ON agents(project_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_vault_id ON agents(vault_id)");
  },
};

const rebuildScheduledTasksForActions: SchemaMigration = {
  version: 10,
  name: "rebuild_scheduled_tasks_for_actions",
  isTransactional: true,
  up(connection) {
    finishInterruptedRebuild(connection, "scheduled_tasks");
    if (hasColumn(connection, "scheduled_tasks", "action_id")) {
      console.info("[Migration 010] scheduled_tasks already has action_id column, skipping");
    } else {
      deleteScheduledTasks(connection);
      connection.run(`
        CREATE TABLE scheduled_tasks_new (
          id TEXT PRIMARY KEY NOT NULL,
          name TEXT NOT NULL,
          cron_expression TEXT NOT NULL,
          timezone TEXT,
          enabled INTEGER NOT NULL DEFAULT 1,
          owner_id TEXT REFERENCES users(id) ON DELETE CASCADE,
          action_id TEXT NOT NULL,
          action_input TEXT NOT NULL,
          task_kind TEXT NOT NULL,
          created_at INTEGER NOT NULL,
          updated_at INTEGER NOT NULL
        )`);
      connection.run("DROP TABLE scheduled_tasks");
      connection.run("ALTER TABLE scheduled_tasks_new RENAME TO scheduled_tasks");
    }
    connection.run("CREATE INDEX IF NOT EXISTS idx_scheduled_tasks_enabled ON scheduled_tasks(enabled)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_scheduled_tasks_owner ON scheduled_tasks(owner_id)");
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_scheduled_tasks_created_at ON scheduled_tasks(created_at)",
    );
    connection.run("CREATE INDEX IF NOT EXISTS idx_scheduled_tasks_task_kind ON scheduled_tasks(task_kind)");
  },
};

// The old tasks name no action, so there is nothing to carry over; whoever owns one registers it again at its start.
function deleteScheduledTasks(connection: QueryConnection): void {
  const { count } = connection.get<{ count: number }>("SELECT count(*) AS count FROM scheduled_tasks")!;
  if (count > 0) {
    console.warn(
      `[Migration 010] Deleting ${count} existing scheduled_tasks row(s). ` +
        "Scheduled task executions will cascade-delete. Subsystems will re-create tasks at next startup.",
    );
  }
  connection.run("DELETE FROM scheduled_task_executions");
  connection.run("DELETE FROM scheduled_tasks");
}

const makeAgentModelNullable: SchemaMigration = {
  version: 11,
  name: "make_agent_model_nullable",
  isTransactional: true,
  up(connection) {
    finishInterruptedRebuild(connection, "agents");
    if (!hasColumn(connection, "agents", "model")) {
      console.warn(
        "[Migration 011] agents.model column missing — skipping. " +
          "This is unexpected; earlier migrations should have created it.",
      );
      return;
    }
    if (isNullableColumn(connection, "agents", "model")) {
      console.info("[Migration 011] agents.model is already nullable, skipping");
    } else {
      rebuildAgents(connection);
    }
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_owner ON agents(owner_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_default ON agents(is_default)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_system ON agents(is_system)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_name ON agents(name)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_project_id ON agents(project_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agents_vault_id ON agents(vault_id)");
  },
};

function rebuildAgents(connection: QueryConnection): void {
  connection.run(`
    CREATE TABLE agents_new (
      id TEXT PRIMARY KEY NOT NULL,
      name TEXT NOT NULL,
      description TEXT,
      model TEXT,
      system_prompt_id TEXT REFERENCES prompts(id) ON DELETE SET NULL,
      role_prompt_id TEXT REFERENCES prompts(id) ON DELETE SET NULL,
      instructions TEXT,
      tool_ids TEXT,
      searchable_tool_ids TEXT,
      workflow_ids TEXT,
      context_window INTEGER,
      memory_config TEXT,
      owner_id TEXT REFERENCES users(id) ON DELETE CASCADE,
      is_system INTEGER NOT NULL DEFAULT 0,
      is_default INTEGER NOT NULL DEFAULT 0,
      project_id TEXT,
      vault_id TEXT,
      icon TEXT,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    )`);
  connection.run(`
    INSERT INTO agents_new (
      id, name, description, model, system_prompt_id, role_prompt_id, instructions, tool_ids, searchable_tool_ids,
      workflow_ids, context_window, memory_config, owner_id, is_system, is_default, project_id, vault_id, icon,
      created_at, updated_at
    )
    SELECT
      id, name, description, model, system_prompt_id, role_prompt_id, instructions, tool_ids, searchable_tool_ids,
      workflow_ids, context_window, memory_config, owner_id, is_system, is_default, project_id, vault_id, icon,
      created_at, updated_at
    FROM agents`);
  connection.run("DROP TABLE agents");
  connection.run("ALTER TABLE agents_new RENAME TO agents");
}

const createInboxConfig: SchemaMigration = {
  version: 12,
  name: "create_inbox_config",
  isTransactional: true,
  up(connection) {
    if (hasTable(connection, "inbox_config")) {
      console.info("[Migration 012] inbox_config table already exists, skipping");
      return;
    }
    connection.run(`
      CREATE TABLE inbox_config (
        vault_id TEXT PRIMARY KEY NOT NULL REFERENCES vaults(id) ON DELETE CASCADE,
        enabled INTEGER NOT NULL DEFAULT 0,
        folder_path TEXT,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      )`);
    console.info("[Migration 012] inbox_config table created successfully");
  },
};

const addAgentActionPolicies: SchemaMigration = {
  version: 13,
  name: "add_agent_action_policies",
  isTransactional: true,
  up: (connection) => addAgentColumn(connection, "013", "action_policies"),
};

const addAgentAutonomyMemory: SchemaMigration = {
  version: 14,
  name: "add_agent_autonomy_memory",
  isTransactional: true,
  up: (connection) => addAgentColumn(connection, "014", "autonomy_memory"),
};

function addAgentColumn(connection: QueryConnection, migration: string, column: string): void {
  const [added] = addMissingColumns(connection, "agents", [`${column} TEXT`]);
  const outcome = added ? "column added to agents table" : "column already exists, skipping";
  console.info(`[Migration ${migration}] ${column} ${outcome}`);
}

export const actorsMigrations: readonly SchemaMigration[] = [
  createPeopleAndAgents,
  createTasksPluginsAndContexts,
  addOwnerToTasksAndPlugins,
  makeVaultOwnerNullable,
  addVaultActiveState,
  createUserSettings,
  addAgentSearchableTools,
  createUsageTracking,
  addAgentProjectBinding,
  rebuildScheduledTasksForActions,
  makeAgentModelNullable,
  createInboxConfig,
  addAgentActionPolicies,
  addAgentAutonomyMemory,
];

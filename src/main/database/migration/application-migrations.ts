import { actorsMigrations } from "../schemas/actors/actors-migrations.ts";
import { agentReceiptsMigrations } from "../schemas/agent-receipts/agent-receipts-migrations.ts";
import { agentWorkspaceMigrations } from "../schemas/agent-workspace/agent-workspace-migrations.ts";
import { eventstoreMigrations } from "../schemas/eventstore/eventstore-migrations.ts";
import { fidelityMigrations } from "../schemas/fidelity/fidelity-migrations.ts";
import { memoryMigrations } from "../schemas/memory/memory-migrations.ts";
import { semanticMigrations } from "../schemas/semantic/semantic-migrations.ts";
import type { SchemaMigration } from "./schema-migration.ts";

/** The migration set of every application database, by its schema type. */
export const APPLICATION_MIGRATIONS: Readonly<Record<string, readonly SchemaMigration[]>> = {
  actors: actorsMigrations,
  memory: memoryMigrations,
  eventstore: eventstoreMigrations,
  fidelity: fidelityMigrations,
  "agent-receipts": agentReceiptsMigrations,
  "agent-workspace": agentWorkspaceMigrations,
  semantic: semanticMigrations,
};

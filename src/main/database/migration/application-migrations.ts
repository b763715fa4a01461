import { actorsMigrations } from "../schemas/actors/actors-migrations.ts";
import type { SchemaMigration } from "./schema-migration.ts";

/** The migration set of every application database, by its schema type. */
export const APPLICATION_MIGRATIONS: Readonly<Record<string, readonly SchemaMigration[]>> = {
  actors: actorsMigrations,
};

import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { SchemaNotRegisteredError } from "../database-errors.ts";
import type { TableDefinition } from "./table-definition.ts";

export type DatabaseSchema = Readonly<Record<string, TableDefinition>>;
export type SchemaRelations = Readonly<Record<string, unknown>>;

interface SchemaRegistration {
  readonly schema: DatabaseSchema;
  readonly relations?: SchemaRelations;
  readonly registeredAt: number;
}

/** Remembers which tables each open database has. */
export class SchemaManager {
  readonly #registrations = new Map<string, SchemaRegistration>();

  registerSchema(database: string, schema: DatabaseSchema, relations?: SchemaRelations): void {
    this.#registrations.set(database, { schema, relations, registeredAt: Date.now() });
  }

  getSchema(database: string): DatabaseSchema {
    const registration = this.#registrations.get(database);
    if (!registration) throw new SchemaNotRegisteredError(database);
    return registration.schema;
  }

  getRelationalSchema(database: string): SchemaRelations | undefined {
    return this.#registrations.get(database)?.relations;
  }

  hasSchema(database: string): boolean {
    return this.#registrations.has(database);
  }

  unregisterSchema(database: string): void {
    this.#registrations.delete(database);
  }

  clear(): void {
    this.#registrations.clear();
  }

  getRegisteredDatabases(): string[] {
    return [...this.#registrations.keys()];
  }

  getStats() {
    const now = Date.now();
    const schemas = [...this.#registrations].map(([database, { schema, relations, registeredAt }]) => ({
      database,
      tablesCount: Object.keys(schema).length,
      hasRelations: relations !== undefined,
      registeredAt,
      ageMs: now - registeredAt,
    }));
    return { registeredSchemas: schemas.length, schemas };
  }

  migrate(_database: string, _schemaType: string): void {
    OTelLoggerFactory.getLogger("kestrune.database.schemas").warn(
      "[SchemaManager] migrate() is deprecated. Use MigrationManager.migrate() instead.",
    );
  }
}

import {
  type EntityInfo,
  type QueryContext,
  QueryContextBuilder,
  toEntityInfo,
} from "./query-context-builder.ts";
import type { SchemaDescription, SchemaEntity } from "./schema-description.ts";
import { SchemaLoader } from "./schema-loader.ts";

export interface SensitivityReport {
  readonly level: number;
  /** As "table.column". */
  readonly sensitiveFields: readonly string[];
  readonly warnings: readonly string[];
}

/** The schema of a tool's parameters, as far as it matters here. */
interface ToolParameters {
  readonly properties?: Readonly<Record<string, { description?: string }>>;
}

const SENSITIVITY_NAMES = ["PUBLIC", "INTERNAL", "CONFIDENTIAL", "RESTRICTED"];
const CONFIDENTIAL = 2;
const SHOWN_PATTERNS = 3;

/**
 * Describes the tables of a database to a model that writes SQL for it, for trials with other databases than ours. What
 * the assistant has to know of a vault is built into its workflows.
 */
export class SchemaRegistry {
  readonly config: { readonly schemaPath: string };
  readonly loader = new SchemaLoader();
  readonly contextBuilder = new QueryContextBuilder();
  schema: SchemaDescription | undefined;
  initialized = false;
  correlationId: string | undefined;

  constructor(config: { readonly schemaPath: string }) {
    this.config = config;
  }

  /** Reads the file, anew when it is called again. Never fails. */
  async initialize(): Promise<void> {
    try {
      this.schema = await this.loader.load(this.config.schemaPath);
      this.initialized = true;
    } catch (error) {
      this.initialized = false;
      console.error("[SchemaRegistry] Initialization failed:", error);
    }
  }

  isInitialized(): boolean {
    return this.initialized;
  }

  setCorrelationId(id: string): void {
    this.correlationId = id;
  }

  buildContext(query: string): QueryContext | undefined {
    if (!this.initialized || !this.schema) return undefined;
    try {
      return this.contextBuilder.build(query, this.schema);
    } catch (error) {
      console.error("[SchemaRegistry] Failed to build context:", error);
      return undefined;
    }
  }

  getEntityInfo(tableName: string): EntityInfo | undefined {
    const entity = this.#find(tableName);
    return entity && toEntityInfo(entity);
  }

  validateSensitivity(tableNames: readonly string[]): SensitivityReport {
    const entities = tableNames.flatMap((name) => this.#find(name) ?? []);
    return {
      level: Math.max(0, ...entities.map(({ sensitivity }) => sensitivity)),
      sensitiveFields: entities.flatMap(({ tableName, columns }) =>
        columns.filter(({ sensitive }) => sensitive).map(({ name }) => `${tableName}.${name}`),
      ),
      warnings: entities
        .filter(({ sensitivity }) => sensitivity >= CONFIDENTIAL)
        .map(
          (entity) =>
            `Table '${entity.tableName}' contains ${this.getSensitivityName(entity.sensitivity)} data`,
        ),
    };
  }

  /** Of all tables. */
  buildFullContext(): QueryContext {
    if (!this.schema) throw new Error("Schema not loaded");
    const names = Object.values(this.schema.entities).map(({ tableName }) => tableName);
    const tables = names.map((name) => name.toLowerCase());
    return this.contextBuilder.build(`SELECT * FROM ${names.join(" ")}`, this.schema, tables);
  }

  /** Tells in a tool's description which tables there are and how others have asked them. */
  enhanceDescription(description: unknown, { entities, examples = [] }: QueryContext): string {
    let text = typeof description === "string" ? description : "";
    if (!text.includes("Available tables:")) {
      const tables = Object.entries(entities).map(([table, { purpose }]) => `- ${table}: ${purpose}`);
      text += ["\n", "Available tables:", ...tables].join("\n");
    }
    if (examples.length > 0 && !text.includes("Common patterns:")) {
      const patterns = examples
        .slice(0, SHOWN_PATTERNS)
        .map((example) => `- ${example.description}: ${example.query}`);
      text += ["\n", "Common patterns:", ...patterns].join("\n");
    }
    return text;
  }

  /** Changes the parameters that it is given. */
  enhanceParameters<Parameters extends ToolParameters>(
    parameters: Parameters,
    { entities }: QueryContext,
  ): Parameters {
    const sql = parameters.properties?.sql;
    if (sql && !sql.description?.includes("Tables:")) {
      sql.description = `${sql.description ?? ""} Tables: ${Object.keys(entities).join(", ")}`;
    }
    return parameters;
  }

  getSensitivityName(level: number): string {
    return SENSITIVITY_NAMES[level] ?? "UNKNOWN";
  }

  #find(tableName: string): SchemaEntity | undefined {
    if (!this.initialized) return undefined;
    return Object.values(this.schema?.entities ?? {}).find((entity) => entity.tableName === tableName);
  }
}

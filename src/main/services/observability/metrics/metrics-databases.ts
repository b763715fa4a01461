import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { type AttachedDatabase, tryAttachDb } from "./try-attach-db.ts";

export interface MetricsDatabasePaths {
  readonly memoryDbPath: string;
  readonly receiptsDbPath: string;
  readonly eventstoreDbPath: string;
  /** Knows what attempts at an answer have read and written that were given up. */
  readonly jobsDbPath?: string;
}

type Specification = Omit<AttachedDatabase, "path">;

const RECEIPTS: Specification = {
  alias: "receipts",
  label: "agent-receipts.db",
  sentinelTable: "action_invocations",
  requiredColumns: ["cost_usd", "duration_ms", "error_type", "commit_status"],
  missingFileFeature: "receipts attribution",
  missingTableFeature: "receipts attribution",
};
const EVENTS: Specification = {
  alias: "events",
  label: "eventstore.db",
  sentinelTable: "events",
  requiredColumns: ["type", "data", "timestamp"],
  missingFileFeature: "context-budget surface",
  missingTableFeature: "context-budget surface",
};
const JOBS: Specification = {
  alias: "jobs",
  label: "jobs.db",
  sentinelTable: "usage_records",
  requiredColumns: [],
  missingFileFeature: "usage of earlier attempts",
  missingTableFeature: "usage of earlier attempts",
};

type Fields = Readonly<Record<string, unknown>>;

/** One connection for reading to what conversations, receipts and events have left behind. */
export class MetricsDatabases {
  readonly logger = OTelLoggerFactory.getLogger("kestrune.services.observability.metrics");
  readonly #paths: MetricsDatabasePaths;
  #db: Database.Database | undefined;
  readonly #attached = new Set<AttachedDatabase["alias"]>();
  readonly #toldFailures = new Set<AttachedDatabase["alias"]>();

  constructor(paths: MetricsDatabasePaths) {
    this.#paths = paths;
  }

  get receiptsAttached(): boolean {
    return this.#attached.has("receipts");
  }

  get eventstoreAttached(): boolean {
    return this.#attached.has("events");
  }

  get jobsAttached(): boolean {
    return this.#attached.has("jobs");
  }

  /** Nothing as long as no conversation was ever kept. */
  ensureDb(): Database.Database | undefined {
    const { memoryDbPath: path } = this.#paths;
    if (this.#db) return this.#db;
    if (!existsSync(path)) {
      this.logger.debug("memory.db not found", { path });
      return undefined;
    }
    try {
      this.#db = new Database(path, { readonly: true });
      this.#attachOthers(this.#db);
    } catch (error) {
      this.logger.error("Failed to open memory.db", { error: messageOf(error) });
    }
    return this.#db;
  }

  /** Changes whenever somebody has written to one of the databases. */
  readVersion(db: Database.Database): string {
    const schemas = ["main", ...this.#attached];
    return schemas.map((schema) => db.pragma(`${schema}.data_version`, { simple: true })).join(" ");
  }

  logReceiptsQueryFailure(message: string, fields: Fields): void {
    this.#logQueryFailure("receipts", message, fields);
  }

  logEventstoreQueryFailure(message: string, fields: Fields): void {
    this.#logQueryFailure("events", message, fields);
  }

  logJobsQueryFailure(message: string, fields: Fields): void {
    this.#logQueryFailure("jobs", message, fields);
  }

  /** Lets go of the files. The next request opens them afresh. */
  close(): void {
    try {
      this.#db?.close();
    } catch (error) {
      this.logger.debug("memory.db could not be closed", { error: messageOf(error) });
    }
    this.#db = undefined;
    this.#attached.clear();
    this.#toldFailures.clear();
  }

  #attachOthers(db: Database.Database): void {
    const { receiptsDbPath, eventstoreDbPath, jobsDbPath = "" } = this.#paths;
    const others: readonly AttachedDatabase[] = [
      { ...RECEIPTS, path: receiptsDbPath },
      { ...EVENTS, path: eventstoreDbPath },
      { ...JOBS, path: jobsDbPath },
    ];
    for (const other of others) {
      if (tryAttachDb(db, other, this.logger)) this.#attached.add(other.alias);
    }
  }

  /** What fails once fails at each request, and is told once. */
  #logQueryFailure(alias: AttachedDatabase["alias"], message: string, fields: Fields): void {
    this.logger[this.#toldFailures.has(alias) ? "debug" : "warn"](message, fields);
    this.#toldFailures.add(alias);
  }
}

import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { tryAttachDb } from "./try-attach-db.ts";

export interface MetricsDatabasePaths {
  readonly memoryDbPath: string;
  readonly receiptsDbPath: string;
  readonly eventstoreDbPath: string;
}

type Fields = Readonly<Record<string, unknown>>;

/** One connection for reading to what conversations, receipts and events have left behind. */
export class MetricsDatabases {
  readonly logger = OTelLoggerFactory.getLogger("kestrune.services.observability.metrics");
  readonly #paths: MetricsDatabasePaths;
  #db: Database.Database | undefined;
  #receiptsAttached = false;
  #eventstoreAttached = false;
  #receiptsQueryWarnFired = false;
  #eventstoreQueryWarnFired = false;

  constructor(paths: MetricsDatabasePaths) {
    this.#paths = paths;
  }

  get receiptsAttached(): boolean {
    return this.#receiptsAttached;
  }

  get eventstoreAttached(): boolean {
    return this.#eventstoreAttached;
  }

  /** Nothing as long as no conversation was ever kept. */
  ensureDb(): Database.Database | undefined {
    const { memoryDbPath: path, receiptsDbPath, eventstoreDbPath } = this.#paths;
    if (this.#db) return this.#db;
    if (!existsSync(path)) {
      this.logger.debug("memory.db not found", { path });
      return undefined;
    }
    try {
      const db = new Database(path, { readonly: true });
      this.#db = db;
      this.#receiptsAttached = tryAttachDb(
        db,
        {
          ...{ path: receiptsDbPath, alias: "receipts", label: "agent-receipts.db" },
          sentinelTable: "action_invocations",
          requiredColumns: ["cost_usd", "duration_ms", "error_type", "commit_status"],
          missingFileFeature: "receipts attribution",
          missingTableFeature: "receipts attribution",
        },
        this.logger,
      );
      this.#eventstoreAttached = tryAttachDb(
        db,
        {
          ...{ path: eventstoreDbPath, alias: "events", label: "eventstore.db" },
          sentinelTable: "events",
          requiredColumns: ["type", "data", "timestamp"],
          missingFileFeature: "context-budget surface",
          missingTableFeature: "context-budget surface",
        },
        this.logger,
      );
    } catch (error) {
      this.logger.error("Failed to open memory.db", { error: messageOf(error) });
    }
    return this.#db;
  }

  /** Changes whenever somebody has written to one of the databases. */
  readVersion(db: Database.Database): string {
    const schemas = [
      "main",
      ...(this.#receiptsAttached ? ["receipts"] : []),
      ...(this.#eventstoreAttached ? ["events"] : []),
    ];
    return schemas.map((schema) => db.pragma(`${schema}.data_version`, { simple: true })).join(" ");
  }

  /** What fails once fails at each request, and is told once. */
  logReceiptsQueryFailure(message: string, fields: Fields): void {
    this.logger[this.#receiptsQueryWarnFired ? "debug" : "warn"](message, fields);
    this.#receiptsQueryWarnFired = true;
  }

  logEventstoreQueryFailure(message: string, fields: Fields): void {
    this.logger[this.#eventstoreQueryWarnFired ? "debug" : "warn"](message, fields);
    this.#eventstoreQueryWarnFired = true;
  }

  /** Lets go of the files. The next request opens them afresh. */
  close(): void {
    try {
      this.#db?.close();
    } catch (error) {
      this.logger.debug("memory.db could not be closed", { error: messageOf(error) });
    }
    this.#db = undefined;
    this.#receiptsAttached = false;
    this.#eventstoreAttached = false;
    this.#receiptsQueryWarnFired = false;
    this.#eventstoreQueryWarnFired = false;
  }
}

/*
 * Defines the errors of the database layer. They share a base class with a fixed code, so callers
 * can branch on the class or the code without parsing the message, and the subclasses keep the
 * values that went into it as fields. The base class is also thrown directly where a code is
 * enough, as EnumManager does.
 */
import type { DatabaseOperation } from "./access/database-operation.ts";
import { describeFailure } from "./connection/file-fault.ts";

export class DatabaseAPIError extends Error {
  /**
   * The wide type string is needed: inferred as a literal, it would not let subclasses put their
   * own name here.
   */
  override readonly name: string = "DatabaseAPIError";
  readonly code: string;

  constructor(message: string, code: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

/** A database's file cannot be opened or used. The message says which file and what is wrong with it. */
export class ConnectionError extends DatabaseAPIError {
  override readonly name = "ConnectionError";
  readonly database: string;

  /**
   * The underlying error is both described in the message and kept as cause. Without a path the
   * message leaves out the place.
   */
  constructor(database: string, cause: unknown, path?: string) {
    const place = path ? ` at ${path}` : "";
    super(`Cannot use database ${database}${place}: ${describeFailure(cause)}`, "CONNECTION_ERROR", cause);
    this.database = database;
  }
}

/**
 * The name itself leads to no file, unlike ConnectionError, where the file is known but unusable.
 */
export class DatabaseNotFoundError extends DatabaseAPIError {
  override readonly name = "DatabaseNotFoundError";
  readonly database: string;

  constructor(database: string) {
    super(`No file belongs to the database name ${database}`, "DATABASE_NOT_FOUND");
    this.database = database;
  }
}

/**
 * Concerns one operation on one table. DatabaseAPI.get refuses a whole database with a plain
 * Error, so catching this class does not cover that case.
 */
export class PermissionDeniedError extends DatabaseAPIError {
  override readonly name = "PermissionDeniedError";
  readonly database: string;
  readonly table: string;
  readonly operation: DatabaseOperation;

  constructor(database: string, table: string, operation: DatabaseOperation) {
    super(`Permission denied: ${operation} on ${database}/${table}`, "PERMISSION_DENIED");
    this.database = database;
    this.table = table;
    this.operation = operation;
  }
}

export class QuotaExceededError extends DatabaseAPIError {
  override readonly name = "QuotaExceededError";
  readonly contextId: string;
  readonly limitName: string;
  readonly current: number;
  readonly limit: number;

  /**
   * With current 5, limit 5 and limitName "reads" the message ends in "5 of 5 reads".
   */
  constructor(contextId: string, limitName: string, current: number, limit: number) {
    super(`Quota exceeded for ${contextId}: ${current} of ${limit} ${limitName}`, "QUOTA_EXCEEDED");
    this.contextId = contextId;
    this.limitName = limitName;
    this.current = current;
    this.limit = limit;
  }
}

export class SchemaNotRegisteredError extends DatabaseAPIError {
  override readonly name = "SchemaNotRegisteredError";
  readonly database: string;

  constructor(database: string) {
    super(`No schema is registered for database ${database}`, "SCHEMA_NOT_REGISTERED");
    this.database = database;
  }
}

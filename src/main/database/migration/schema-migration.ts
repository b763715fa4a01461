import type { QueryConnection } from "../connection/query-connection.ts";

/**
 * One numbered step of an application database's schema. Versions count from 1 without a gap, and a step that was
 * ever released stays as it is: what comes later is a further step.
 * `application-migrations.ts` lists every set.
 *
 * A step first looks at the file and does only what is missing (see `table-changes.ts`), so that it can run again.
 */
export interface SchemaMigration {
  readonly version: number;
  /** A short description in snake_case, shown in the log. */
  readonly name: string;
  /**
   * Keeps the step and its version together: either both are in the file or neither is. Every step that moves or
   * deletes rows needs it. Such a step must not wait for anything, since others use the same connection.
   */
  readonly isTransactional?: boolean;
  up(connection: QueryConnection): void | Promise<void>;
  /** Undoes the step. Nothing calls it by itself. */
  down?(connection: QueryConnection): void | Promise<void>;
}

/*
 * Runs the generated query on a vault and reports the outcome as data: a refusal or an error
 * becomes a result with success false, so that the pipeline can go on to its next steps.
 * answerOrRefuse makes the checks, and askVault hands the statement, its counterpart for counting
 * and the scope to the query processes. It then adds to the rows where their texts stand. Closing
 * the vault's database meanwhile cancels the query.
 */
import { existsSync } from "node:fs";
import { z } from "zod";
import { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../../database/database-infrastructure.ts";
import { toVaultId, vaultDatabaseNames } from "../../../../database/vault-names.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { toReadingScope } from "../../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import { placeTexts } from "../../../vault-query/reading/place-texts.ts";
import type { PipelineStep } from "../create-sequential-pipeline.ts";
import { buildCountQuery } from "../generated-sql/build-count-query.ts";
import { checkScopeCompliance } from "../generated-sql/check-scope-compliance.ts";
import { extractLimitValue } from "../generated-sql/validate-sql.ts";
import type { ScopedAnswer, ScopedQueryProcesses } from "../scoped-query/scoped-query-processes.ts";
import { ConfidenceSchema, GeneratedSqlSchema } from "./generate-sql-step.ts";
import { defineStep, type RunContext } from "./knowledge-step.ts";
import { toConditions } from "./query-scope.ts";

export type Vaults = Pick<DatabaseInfrastructure, "connectionManager">;
interface QueryParts {
  readonly vaults: Vaults;
  readonly queries: ScopedQueryProcesses;
}

type GeneratedSql = z.output<typeof GeneratedSqlSchema>;

/**
 * Only texts, numbers and null fit: a blob among the values fails the schema.
 */
const RowSchema = z.record(z.string(), z.union([z.string(), z.number(), z.null()]));
export type Row = z.output<typeof RowSchema>;

export const QueryResultSchema = z.object({
  userQuery: z.string(),
  success: z.boolean(),
  rows: z.array(RowSchema).readonly(),
  totalCount: z.number(),
  /** Whether there are probably more rows, which nobody has counted. */
  goesOn: z.boolean().default(false),
  executionTimeMs: z.number(),
  executedQuery: z.string(),
  explanation: z.string(),
  error: z.string().optional(),
  warnings: z.array(z.string()),
  ...ConfidenceSchema.shape,
});

export function executeSqlStep(vaults: Vaults, queries: ScopedQueryProcesses): PipelineStep {
  return defineStep({
    id: "execute-sql",
    description: "Run the query on what the scope allows of the vault",
    inputSchema: GeneratedSqlSchema,
    outputSchema: QueryResultSchema,
    async execute(generated, context) {
      const startedAt = performance.now();
      // From here on a string means that there is no answer, whether a check refused the query or
      // something threw on the way.
      const answer = await answerOrRefuse({ vaults, queries }, generated, context).catch((error) =>
        messageOf(error),
      );
      const { userQuery, sqlQuery, explanation, validationWarnings } = generated;
      const { confidence, confidenceLevel, confidenceReason } = generated;
      return {
        userQuery,
        executedQuery: sqlQuery,
        explanation,
        warnings: validationWarnings,
        confidence,
        confidenceLevel,
        confidenceReason,
        ...(typeof answer === "string"
          ? { success: false, rows: [], totalCount: 0, error: answer }
          : { success: true, rows: answer.rows, ...countRows(answer, sqlQuery) }),
        executionTimeMs: performance.now() - startedAt,
      };
    },
  });
}

/**
 * Without a count, a full page suggests more: 20 rows under LIMIT 20 give totalCount 20 and goesOn
 * true, 12 rows give false. With a count, goesOn is left out, and the schema's default is false.
 */
function countRows({ rows: { length }, totalCount }: ScopedAnswer, sql: string) {
  return totalCount === undefined
    ? { totalCount: length, goesOn: length === extractLimitValue(sql) }
    : { totalCount };
}

/** A text says why there is no answer. */
async function answerOrRefuse(
  parts: QueryParts,
  generated: GeneratedSql,
  context: RunContext,
): Promise<ScopedAnswer | string> {
  // The first check that fails gives the reason, and nothing of the vault is touched before all
  // have passed.
  const { vaultId, scopeParams } = context;
  if (!generated.validationPassed) return "SQL validation failed after maximum retry attempts";
  if (
    vaultId &&
    scopeParams.allowedVaults &&
    !scopeParams.allowedVaults.map(toVaultId).includes(toVaultId(vaultId))
  ) {
    // Both sides go through toVaultId before they are compared. Without allowedVaults any vault
    // will do, but an empty list refuses every one.
    return "Vault access denied";
  }
  // Only the conditions that came with the query count here, not those that askVault adds for
  // datasources and time.
  const compliance = checkScopeCompliance(generated.whereClauseParts, scopeParams);
  if (!compliance.passed) return compliance.reason;
  if (!vaultId) return "No vault context available. Please ensure a vault is selected.";
  return askVault(parts, vaultId, generated, context);
}

async function askVault(
  { vaults: { connectionManager }, queries }: QueryParts,
  vaultId: string,
  { sqlQuery, parameters, whereClauseParts }: GeneratedSql,
  { scopeParams, abortSignal }: RunContext,
): Promise<ScopedAnswer> {
  const database = vaultDatabaseNames(vaultId).blocks;
  const databasePath = connectionManager.getDatabasePath(database);
  // Opening it would create an empty one.
  if (!existsSync(databasePath)) throw new Error("The vault's database can't be found");
  // The scope is split: datasources and time become conditions in the SQL, while datastores go
  // into the reader as numbers and take effect through the hidden ids.
  const { datastoreIds, datasourceIds, timeRange } = scopeParams;
  const reader = {
    ...toReadingScope(true, undefined, vaultId),
    ...(datastoreIds && { datastoreIds: datastoreIds.map(Number) }),
  };
  // The same reader serves again for placing the texts, so both go by the same datastores.
  const hidden = findHiddenDatastores(connectionManager.getRawConnection(database), reader);
  // Cancels the query when the database closes; the run's own signal, if there is one, can do so
  // as well.
  const closing = new AbortController();
  // Not awaited yet, since the listener below has to be in place while the query runs.
  const answer = queries.ask(
    {
      databasePath,
      sql: sqlQuery,
      countSql: buildCountQuery(sqlQuery),
      parameters,
      scope: [...whereClauseParts, ...toConditions({ datasourceIds, timeRange })],
      hiddenDatastoreIds: [...hidden],
    },
    { signal: AbortSignal.any([closing.signal, ...(abortSignal ? [abortSignal] : [])]) },
  );
  // Closing another database leaves the query alone. For this one the callback settles only when
  // the query has ended. It swallows the rejection because the await below passes it on to the
  // caller.
  const stopListening = connectionManager.beforeClosing(async (path) => {
    if (path !== databasePath) return;
    closing.abort();
    await answer.catch(() => {});
  });
  // The listener goes whether the query succeeds or fails; otherwise one would be left behind by
  // each run.
  const found = await answer.finally(stopListening);
  // The connection is asked for anew after the wait. A row without a place keeps just its own
  // columns; where both have the same key, the place's value wins.
  const places = placeTexts(
    new QueryConnection(connectionManager.getRawConnection(database)),
    found.blockIds,
    reader,
  );
  // Like every hit, a row tells in which document its text stands, whose words it holds and when they were written.
  return { ...found, rows: found.rows.map((row) => ({ ...row, ...places.get(Number(row._id)) })) };
}

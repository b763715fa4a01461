/*
 * Stores the results of fidelity analyses in the import_quality table of each vault and answers
 * queries for them. A write goes through toRow, #write and keepRow, which refuses a result whose
 * source has changed or is gone and then clears out results that had no source. A read goes
 * through findRow, which picks one row, #isMeant, which checks it against the query, and
 * rowToResult. The file of the database is looked for before a connection is opened. Errors in
 * storing and reading results are logged and end as false or an empty answer, while the other
 * queries let database errors through.
 */
import { existsSync } from "node:fs";
import type { FidelityAnalysisResult } from "../../../../../shared/fidelity/fidelity-analysis-result.ts";
import type {
  FidelityResultsAnswer,
  FidelityResultsQuery,
} from "../../../../../shared/fidelity/fidelity-results-query.ts";
import { gradeToTell } from "../../../../../shared/fidelity/overall-grade.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { isSqliteBusyError } from "../../../core/retry/sqlite-busy-error.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { stripVaultPrefix, toVaultId, vaultDatabaseNames } from "../../../database/vault-names.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { StoredRewind } from "../../datastore/retention/prune-link-inputs.ts";
import { traceReturns } from "../../datastore/rewind/trace-returns.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import { hasMovedOn } from "./has-moved-on.ts";
import { serializeRawComparisonData } from "./native-import-quality-envelope.ts";
import { type ImportQualityRow, rowToResult } from "./row-to-result.ts";

export type VaultConnections = Pick<ConnectionManager, "getConnection" | "getDatabasePath">;

/**
 * Shared by the answers without a result: a caller can't tell from it whether nothing was found,
 * the row didn't fit or reading failed.
 */
const NO_RESULT: FidelityResultsAnswer = { result: null };

/** Runs that only parsed texts anew. */
const REPARSES = "SELECT event.guid FROM event_reparse JOIN event ON event._id = event_id";
/** Earlier versions have also judged what had no source, or none that had changed. */
const IS_WITHOUT_SOURCE = `(event_sequence IS NULL OR correlation_id IN (${REPARSES}))`;

/** What the vault holds of a source, once that has gone back, is not what these imports have left. */
const WAS_TAKEN_BACK = `EXISTS (
  SELECT 1 FROM json_each(@returns)
  WHERE event_sequence > value ->> '$.targetSequence' AND event_sequence < value ->> '$.eventSequence')`;

/**
 * The newest rewind has to come first, because listReturns takes its starting point from the first
 * row.
 */
const SELECT_REWINDS = `
  SELECT event_sequence AS eventSequence, target_sequence AS targetSequence,
    source_tip_sequence AS sourceTipSequence
  FROM event_rewind WHERE datastore_guid = ? ORDER BY event_sequence DESC`;

/**
 * Lists datastores that still exist, came from an import without a package and name in its
 * metadata the sequence they were rebuilt from. The json_valid check is there for metadata that
 * isn't JSON, on which the ->> operator would fail. One stored result of whatever import takes a
 * datastore off this list.
 */
const SELECT_UNJUDGED_ORIGINS = `
  SELECT datastore_guid AS datastoreGuid, metadata ->> '$.rebuiltFrom' AS eventSequence FROM event_import
  WHERE no_package AND json_valid(metadata) AND metadata ->> '$.rebuiltFrom' IS NOT NULL
    AND datastore_guid IN (SELECT guid FROM datastore)
    AND datastore_guid NOT IN (SELECT datastore_guid FROM import_quality)`;

/** The package from which a rebuilt vault has a datastore. */
export interface DatastoreOrigin {
  readonly datastoreGuid: string;
  /**
   * Taken from rebuiltFrom in the metadata, not from the sequence of the import event that carries
   * it.
   */
  readonly eventSequence: number;
}

/** Keeps one result for each import, in the vault that it went to. */
export class FidelityResults {
  readonly #connections: VaultConnections;
  readonly #logger: NamedLogger;

  constructor(connections: VaultConnections, logger: NamedLogger) {
    this.#connections = connections;
    this.#logger = logger;
  }

  /** Where the vault's database lies. Nothing when it is gone: opening it would create an empty one. */
  findVaultDatabase(vaultId: string): string | undefined {
    try {
      // Ids with and without the prefix lead to the same file, as "1a" and "vault-1a" do. A path
      // that can't be worked out counts as a missing file.
      const path = this.#connections.getDatabasePath(vaultDatabaseNames(toVaultId(vaultId)).blocks);
      return existsSync(path) ? path : undefined;
    } catch {
      return undefined;
    }
  }

  /** What a project holds is written in it, beside the files of its agent: there is no source to compare it with. */
  isOfProject(vaultId: string, datastoreGuid: string): boolean {
    const sql =
      "SELECT 1 FROM project JOIN datastore ON datastore._id = datastore_id WHERE datastore.guid = ?";
    // The order matters: #open doesn't check for the file itself, so it may only be reached once
    // that has been found.
    return (
      this.findVaultDatabase(vaultId) !== undefined &&
      this.#open(vaultId).get(sql, datastoreGuid) !== undefined
    );
  }

  /** Whether the vault still holds what the import has left, and it had a source to compare that with. */
  isJudgeable(vaultId: string, datastoreGuid: string, importId: string, eventSequence: number): boolean {
    // A vault that can't be found gives no reason against an analysis here, but persistResult will
    // refuse to store anything for it.
    if (this.findVaultDatabase(vaultId) === undefined) return true;
    const vault = this.#open(vaultId);
    // Selects from no table, so there is one row if the import is among the reparses and none
    // otherwise.
    const isReparse = vault.get(`SELECT 1 WHERE ? IN (${REPARSES})`, importId) !== undefined;
    return !isReparse && !hasMovedOn(vault, datastoreGuid, eventSequence);
  }

  /** A rebuilt vault has lost what was known of its sources. */
  listUnjudgedOrigins(vaultId: string): readonly DatastoreOrigin[] {
    if (this.findVaultDatabase(vaultId) === undefined) return [];
    return this.#open(vaultId).all<DatastoreOrigin>(SELECT_UNJUDGED_ORIGINS);
  }

  /** False when the result could not be kept. An earlier one of the same import goes. */
  async persistResult(
    vaultId: string,
    result: FidelityAnalysisResult,
    warnings: readonly string[],
    eventSequence: number | null,
  ): Promise<boolean> {
    const { importId: correlationId, datastoreGuid, analysisType } = result;
    if (!this.findVaultDatabase(vaultId)) {
      this.#logger.warn("Could not get vault DB for persistence", { vaultId });
      return false;
    }
    try {
      // Built within the try, so that a result that can't be serialised also ends in the log and
      // as false.
      const row = toRow(vaultId, result, warnings, eventSequence);
      // The checks of keepRow run as part of the write and not before it, so after a wait they
      // judge the vault as the import has left it.
      if (!(await this.#write(vaultId, (vault) => keepRow(vault, row)))) {
        const reason = "What was imported is gone or has changed, and so its fidelity result isn't kept";
        this.#logger.info(reason, { correlationId });
        return false;
      }
      this.#logger.info("Fidelity result persisted", { correlationId, datastoreGuid, analysisType });
      return true;
    } catch (error) {
      const details = { vaultId, correlationId, error: messageOf(error) };
      this.#logger.error("Failed to persist fidelity result", details);
      return false;
    }
  }

  getFidelityResults(query: FidelityResultsQuery): FidelityResultsAnswer {
    const { vaultId, operationCorrelationId, datastoreGuid } = query;
    if (!vaultId || !this.findVaultDatabase(vaultId)) return NO_RESULT;
    try {
      const row = findRow(this.#open(vaultId), query);
      // Damaged columns make rowToResult throw, which is why it is called inside the try.
      return row && this.#isMeant(row, query) ? { result: rowToResult(row) } : NO_RESULT;
    } catch (error) {
      this.#logger.error("Failed to read fidelity results", {
        vaultId,
        datastoreGuid: datastoreGuid ?? null,
        operationCorrelationId: operationCorrelationId ?? null,
        error: messageOf(error),
      });
      return NO_RESULT;
    }
  }

  /**
   * Fetches the connection for each use, so none is held here while something is awaited. Callers
   * have to make sure first that the database file exists.
   */
  #open(vaultId: string): QueryConnection {
    return this.#connections.getConnection(vaultDatabaseNames(toVaultId(vaultId)).blocks);
  }

  /** A large import can write for longer than any patience: then it is this one's turn once the import has ended. */
  async #write<Result>(vaultId: string, write: (vault: QueryConnection) => Result): Promise<Result> {
    // Passed on as a function, so that the second attempt, perhaps much later, can fetch a
    // connection anew.
    const open = () => this.#open(vaultId);
    try {
      return await writeWithoutStalling(open, write);
    } catch (error) {
      // Only a busy database is worth waiting for. Other errors go up to persistResult, which logs
      // them.
      if (!isSqliteBusyError(error)) throw error;
      this.#logger.info("The vault is busy, so the fidelity result waits", { vaultId });
      const gate = getVaultCommitGate();
      await gate.acquire(vaultId, "auto");
      // The second attempt runs the whole write again, with its checks. If it fails, even because
      // the vault is busy once more, the error goes up, but the gate is released first so that
      // others waiting for it can go on.
      try {
        return await writeWithoutStalling(open, write);
      } finally {
        gate.release(vaultId);
      }
    }
  }

  #isMeant(row: ImportQualityRow, query: FidelityResultsQuery): boolean {
    const { vaultId, operationCorrelationId, datastoreGuid, eventSequence } = query;
    // When an import is named, findRow searches by that alone, so a differing datastore shows up
    // only here. In a search by datastore the guid already matches.
    if (operationCorrelationId && datastoreGuid && row.datastore_guid !== datastoreGuid) {
      this.#logger.warn("Fidelity result datastore cross-check failed", {
        vaultId,
        operationCorrelationId,
        requestedDatastoreGuid: datastoreGuid,
        actualDatastoreGuid: row.datastore_guid,
      });
      return false;
    }
    const actualEventSequence = row.event_sequence;
    // Sequences are compared only when both sides have one: asking for 2 turns down a row with 1,
    // but accepts a row with null.
    if (
      eventSequence !== undefined &&
      actualEventSequence !== null &&
      eventSequence !== actualEventSequence
    ) {
      const details = { requestedEventSequence: eventSequence, actualEventSequence };
      this.#logger.warn("Fidelity result event sequence cross-check failed", {
        vaultId,
        operationCorrelationId,
        ...details,
      });
      return false;
    }
    return true;
  }
}

/**
 * The keys have to match the $ names in insertRow, to which the row is bound. The column gets the
 * grade to tell, so a native B beside an own grade A is stored as B, and the own grade serves
 * where there is none to tell.
 */
function toRow(
  vaultId: string,
  result: FidelityAnalysisResult,
  warnings: readonly string[],
  eventSequence: number | null,
) {
  // Null dimensions and categories stay null instead of becoming the text "null", and an empty
  // list of warnings is stored as null too.
  const { dimensions, categoryResults } = result;
  return {
    correlationId: result.importId,
    vaultId: toVaultId(vaultId),
    datastoreGuid: result.datastoreGuid,
    datasourceName: result.pluginId,
    analysisType: result.analysisType,
    overallGrade: gradeToTell(result) ?? result.overallGrade,
    dimensionalScores: dimensions && JSON.stringify(dimensions),
    categoryLabels: categoryResults && JSON.stringify(categoryResults),
    rawComparisonData: serializeRawComparisonData(result),
    warnings: warnings.length > 0 ? JSON.stringify(warnings) : null,
    eventSequence,
  };
}

/** False when the source has another state by now: no grade is better than a wrong one. */
function keepRow(vault: QueryConnection, row: ReturnType<typeof toRow>): boolean {
  const { correlationId, datastoreGuid, eventSequence } = row;
  // A result without a sequence can't be placed among the events, so it skips this check and needs
  // only its datastore to exist.
  if (eventSequence !== null && hasMovedOn(vault, datastoreGuid, eventSequence)) return false;
  // Inserting comes before clearing out: a result that is refused must not cost the datastore the
  // ones it has.
  if (!insertRow(vault, row)) return false;
  // The new row is spared by its correlation id, since it may have no sequence itself. Results of
  // other imports that had a source stay, which lets a rewind bring them back.
  vault.run(
    `DELETE FROM import_quality WHERE datastore_guid = ? AND correlation_id <> ? AND ${IS_WITHOUT_SOURCE}`,
    datastoreGuid,
    correlationId,
  );
  return true;
}

/** False when the datastore was deleted meanwhile: nothing may tell of it any more. */
function insertRow(vault: QueryConnection, row: ReturnType<typeof toRow>): boolean {
  // The SELECT yields one row or none, so the check for the datastore and the insert are a single
  // statement, and changes tells whether it took place. The time has a resolution of one second.
  const { changes } = vault.run(
    `INSERT OR REPLACE INTO import_quality (
      correlation_id, vault_id, datastore_guid, datasource_name, analysis_type, overall_grade,
      dimensional_scores, category_labels, raw_comparison_data, warnings, event_sequence, analyzed_at
    ) SELECT
      $correlationId, $vaultId, $datastoreGuid, $datasourceName, $analysisType, $overallGrade,
      $dimensionalScores, $categoryLabels, $rawComparisonData, $warnings, $eventSequence, datetime('now')
    WHERE EXISTS (SELECT 1 FROM datastore WHERE guid = $datastoreGuid)`,
    row,
  );
  return changes > 0;
}

function findRow(
  vault: QueryConnection,
  { vaultId, operationCorrelationId, datastoreGuid }: FidelityResultsQuery,
): ImportQualityRow | undefined {
  // A vault alone doesn't say which source is meant, so there is no answer rather than the newest
  // row of some datastore.
  if (!operationCorrelationId && !datastoreGuid) return undefined;
  // An import that is named is found even if a rewind took it back. The search by datastore leaves
  // such rows out: a return from 4 to 1 excludes 2 and 3, but neither 1 itself nor a row without a
  // sequence.
  const condition = operationCorrelationId
    ? "correlation_id = @operationCorrelationId"
    : `datastore_guid = @datastoreGuid AND NOT ${WAS_TAKEN_BACK}`;
  const id = toVaultId(vaultId);
  // The first sort key is 0 for results with a source and 1 for those without, so the latter win
  // only when nothing else is left. Among results of the same second the higher id decides.
  return vault.get<ImportQualityRow>(
    `SELECT * FROM import_quality WHERE vault_id IN (@id, @olderId) AND ${condition}
     ORDER BY ${IS_WITHOUT_SOURCE}, analyzed_at DESC, id DESC LIMIT 1`,
    {
      // Older rows have the id without its prefix.
      id,
      olderId: stripVaultPrefix(id),
      operationCorrelationId,
      datastoreGuid,
      returns: JSON.stringify(datastoreGuid ? listReturns(vault, datastoreGuid) : []),
    },
  );
}

function listReturns(vault: QueryConnection, datastoreGuid: string): readonly StoredRewind[] {
  const rewinds = vault.all<StoredRewind>(SELECT_REWINDS, datastoreGuid);
  // Tracing starts at the newest rewind, or at 0 with an empty list. WAS_TAKEN_BACK reads
  // targetSequence and eventSequence from these objects as JSON, so the names there and the
  // aliases in SELECT_REWINDS have to stay in step.
  return traceReturns(rewinds, rewinds[0]?.eventSequence ?? 0);
}

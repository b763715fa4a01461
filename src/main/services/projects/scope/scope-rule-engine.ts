/*
 * Stores the rules that decide what a project covers and fills the table of blocks that its saved
 * searches have found. Adding, removing and updating work on a connection whose transaction the
 * caller has opened, whereas materializing gets the vault and opens a short write for each search.
 * The engine holds no state but its logger, so the database is the sole source for rules and found
 * blocks. Rows leave it through one conversion that turns stored text into the shared rule type.
 */
import type { Outcome } from "../../../../../shared/projects/project-record.ts";
import {
  type ProposedScopeRule,
  ScopeRuleActionSchema,
  type ScopeRuleChanges,
  type ScopeRuleFilter,
  type ScopeRuleResponse,
  ScopeRuleTypeSchema,
} from "../../../../../shared/projects/scope-rule.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { DATASTORES_OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { FoundBlock, SavedSearch } from "./find-saved-search-blocks.ts";
import { getResolvedDatastoreIds, isNarrowedByRun } from "./resolve-scope.ts";

export interface NewScopeRule extends ProposedScopeRule {
  readonly projectId: number;
}

export interface MaterializationResult {
  /** How many blocks the searches have found. */
  readonly materialized: number;
  /** The searches that failed. What they had found before is kept. */
  readonly failed: readonly string[];
}

/**
 * A rejection marks just this search as failed, and the remaining ones still run.
 */
export type FindSearchBlocks = (search: SavedSearch) => Promise<readonly FoundBlock[]>;

/**
 * A row as stored. Type and action are plain text here and get their narrow types in
 * toScopeRuleResponse.
 */
interface ScopeRuleRow {
  readonly _id: number;
  readonly project_id: number;
  readonly rule_type: string;
  readonly action: string;
  /**
   * Text for rules of any type; queries cast it to an integer where it names a source or a
   * datastore.
   */
  readonly target_id: string;
  readonly priority: number;
  readonly created_at: number;
  readonly metadata: string | null;
}

/**
 * Starts at FROM so that it can serve both a full select and a subquery for ids. Either use has to
 * bind projectId by name.
 */
const SAVED_SEARCHES = `
  FROM project_scope_rule WHERE project_id = :projectId AND rule_type = 'saved_search' AND action = 'include'`;

// A block that several searches find is kept once, with the oldest of them. Any other could lose it although it is found.
const KEEP_FOUND_BLOCKS = `
  INSERT INTO project_scope_search_blocks (project_id, datastore_id, block_source_uid, search_rule_id, resolved_at)
  SELECT ?, value ->> 'datastoreId', value ->> 'sourceUid', ?, ? FROM json_each(?) WHERE true
  ON CONFLICT (project_id, datastore_id, block_source_uid) DO UPDATE
  SET search_rule_id = excluded.search_rule_id, resolved_at = excluded.resolved_at
  WHERE excluded.search_rule_id < search_rule_id`;

/**
 * Saved searches have no entry, as their name comes from metadata. findTargetName has to deal with
 * them before it looks here.
 */
const TARGET_NAMES = {
  datasource: "SELECT name FROM datasource WHERE _id = ?",
  datastore: "SELECT name FROM datastore WHERE _id = ?",
} as const;

export interface RulesToList extends ScopeRuleFilter {
  /** Leaves out rules about what the user keeps away from the AI. */
  readonly isForAi?: boolean;
}

/**
 * A datastore or a source is tested against its own list, while rules of other types, such as
 * saved searches, pass.
 */
const IS_OPEN_TO_AI = `
  CASE rule_type
    WHEN 'datastore' THEN CAST(target_id AS INTEGER) IN (${DATASTORES_OPEN_TO_AI})
    WHEN 'datasource' THEN CAST(target_id AS INTEGER) IN (SELECT _id FROM datasource WHERE ai_access <> 'denied')
    ELSE TRUE
  END`;

/** Keeps the rules of projects, and what their saved searches have found. */
export class ScopeRuleEngine {
  readonly #logger: NamedLogger;

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  /** To be called in a transaction, as all that changes rules. */
  addScopeRule(vault: QueryConnection, rule: NewScopeRule): Outcome<{ rule: ScopeRuleResponse }> {
    const { projectId, ruleType, action, targetId, priority = 0, metadata } = rule;
    // Collects the actions already stored for this target. The check and the insertion rely on
    // sharing a transaction: otherwise the opposite rule could be added between them.
    const known = vault
      .all<{ action: string }>(
        "SELECT action FROM project_scope_rule WHERE project_id = ? AND rule_type = ? AND target_id = ?",
        projectId,
        ruleType,
        targetId,
      )
      .map((other) => other.action);
    const opposite = action === "include" ? "exclude" : "include";
    if (known.includes(opposite)) {
      const error = `Contradictory rule exists: ${ruleType}:${targetId} already has an ${opposite} rule`;
      return { success: false, error };
    }
    if (known.includes(action)) return { success: false, error: "Rule already exists" };
    // RETURNING hands back the row with its new id. The insertion yields a row or throws, hence
    // the assertion.
    const row = vault.get<ScopeRuleRow>(
      `INSERT INTO project_scope_rule (project_id, rule_type, action, target_id, priority, created_at, metadata)
       VALUES (?, ?, ?, ?, ?, ?, ?) RETURNING *`,
      projectId,
      ruleType,
      action,
      targetId,
      priority,
      Date.now(),
      toStoredMetadata(metadata),
    )!;
    return { success: true, rule: toScopeRuleResponse(row) };
  }

  /** What a saved search has found goes with its rule. */
  removeScopeRule(
    vault: QueryConnection,
    projectId: number,
    ruleId: number,
  ): Outcome<{ rule: ScopeRuleResponse }> {
    // The project id is part of the condition, so the id of another project's rule deletes nothing
    // and is reported as not found.
    const row = vault.get<ScopeRuleRow>(
      "DELETE FROM project_scope_rule WHERE _id = ? AND project_id = ? RETURNING *",
      ruleId,
      projectId,
    );
    return row
      ? { success: true, rule: toScopeRuleResponse(row) }
      : { success: false, error: "Rule not found" };
  }

  updateScopeRule(
    vault: QueryConnection,
    projectId: number,
    ruleId: number,
    { priority, metadata }: ScopeRuleChanges,
  ): void {
    // Undefined leaves a column as it is, while a priority of 0 is a change. Metadata of null
    // clears the column, except that a saved search keeps its query.
    const changes = {
      ...(priority !== undefined && { priority }),
      ...(metadata !== undefined && {
        metadata: toStoredMetadata(keepQuery(findRule(vault, projectId, ruleId), metadata)),
      }),
    };
    // An update without columns to set would not be valid SQL.
    if (Object.keys(changes).length === 0) return;
    const update = vault.compose.updateTable("project_scope_rule").set(changes);
    vault.run(update.where("_id", "=", ruleId).where("project_id", "=", projectId));
  }

  /** None for a run that may read less than the project: rules name sources outside of it. */
  listScopeRules(
    vault: QueryConnection,
    projectId: number,
    { ruleType, action, isForAi = false }: RulesToList = {},
    runtimeDatastoreIds?: readonly (number | string)[],
  ): ScopeRuleResponse[] {
    if (isNarrowedByRun(getResolvedDatastoreIds(vault, projectId), runtimeDatastoreIds)) return [];
    // A filter that is null switches its condition off. The flag is passed as 0 or 1, since SQLite
    // has no boolean type. Lower priorities come first, and older rules first among equals.
    return vault
      .all<ScopeRuleRow>(
        `SELECT * FROM project_scope_rule
         WHERE project_id = :projectId AND (:ruleType IS NULL OR rule_type = :ruleType)
           AND (:action IS NULL OR action = :action) AND (:isForAi = 0 OR ${IS_OPEN_TO_AI})
         ORDER BY priority, created_at`,
        { projectId, ruleType: ruleType ?? null, action: action ?? null, isForAi: Number(isForAi) },
      )
      .map((row) => {
        const rule = toScopeRuleResponse(row);
        // Costs one more query for each rule about a source or a datastore. The property is left
        // out if no name is found.
        const targetName = findTargetName(vault, rule);
        return targetName ? { ...rule, targetName } : rule;
      });
  }

  /** Runs the project's saved searches, each of which fails for itself. */
  async materializeSearchBlocks(
    vault: Pick<UserVault, "connect" | "write">,
    projectId: number,
    findBlocks: FindSearchBlocks,
  ): Promise<MaterializationResult> {
    // Taken once, so all blocks stored in this pass carry the same time.
    const resolvedAt = Date.now();
    const rules = vault
      .connect()
      .all<ScopeRuleRow>(`SELECT * ${SAVED_SEARCHES} ORDER BY _id`, { projectId })
      .map(toScopeRuleResponse);
    const failed: string[] = [];
    let materialized = 0;
    for (const { _id: ruleId, targetId: target, metadata } of rules) {
      try {
        // The search is awaited before the write begins, so no transaction stays open while it
        // runs. If it fails, the write is never reached and the earlier blocks stay.
        const found = await findBlocks({ targetId: target, query: queryOf({ metadata }) });
        await vault.write((connection) =>
          replaceSearchBlocks(connection, { projectId, ruleId, found, resolvedAt }),
        );
        // Counts what each search found, before shared blocks are merged. If rule 2 finds three
        // blocks and rule 5 finds two, one of them the same, this gives 5 while the table holds 4.
        materialized += found.length;
        const details = { projectId, ruleId, count: found.length };
        this.#logger.debug("[ScopeRuleEngine] Materialized search blocks", details);
      } catch (error) {
        const details = { projectId, ruleId, error: messageOf(error) || "Unknown error" };
        this.#logger.warn("[ScopeRuleEngine] Search materialization failed", details);
        // Records the target, not the id of the rule.
        failed.push(target);
      }
    }
    // The rules may have changed meanwhile.
    await vault.write((connection) =>
      connection.run(
        `DELETE FROM project_scope_search_blocks
         WHERE project_id = :projectId AND search_rule_id NOT IN (SELECT _id ${SAVED_SEARCHES})`,
        { projectId },
      ),
    );
    return { materialized, failed };
  }
}

/** What people know a rule's target by. Undefined where that is gone. */
export function findTargetName(
  vault: QueryConnection,
  { ruleType, targetId, metadata }: Pick<ProposedScopeRule, "ruleType" | "targetId" | "metadata">,
): string | undefined {
  if (ruleType === "saved_search") return queryOf({ metadata });
  return vault.get<{ name: string }>(TARGET_NAMES[ruleType], targetId)?.name;
}

/** What a saved search looks for, where that is not in its target. */
export const queryOf = ({ metadata }: Pick<ProposedScopeRule, "metadata">): string | undefined =>
  typeof metadata?.query === "string" ? metadata.query : undefined;

/**
 * Looks within the project, so a rule of another project counts as unknown.
 */
function findRule(vault: QueryConnection, projectId: number, ruleId: number): ScopeRuleResponse | undefined {
  const sql = "SELECT * FROM project_scope_rule WHERE _id = ? AND project_id = ?";
  const row = vault.get<ScopeRuleRow>(sql, ruleId, projectId);
  return row && toScopeRuleResponse(row);
}

/** A search for other words is another rule: people are asked before it lets conversations read more. */
function keepQuery(
  rule: ScopeRuleResponse | undefined,
  metadata: ProposedScopeRule["metadata"],
): ProposedScopeRule["metadata"] {
  // Rules of other types, and ids that match no rule, take the new metadata as it is.
  if (rule?.ruleType !== "saved_search") return metadata;
  // If the stored query is "tax" and the change brings the query "salary" with a note, the note is
  // taken over and the query stays "tax". If none is stored, the one in the change is dropped too.
  const { query: _query, ...others } = metadata ?? {};
  const query = queryOf(rule);
  return query === undefined ? others : { ...others, query };
}

interface SearchBlocks {
  readonly projectId: number;
  readonly ruleId: number;
  readonly found: readonly FoundBlock[];
  readonly resolvedAt: number;
}

function replaceSearchBlocks(
  vault: QueryConnection,
  { projectId, ruleId, found, resolvedAt }: SearchBlocks,
): void {
  // Deleting first removes what is no longer found, which the upsert alone would leave in place.
  // If rule 2 loses a block that rule 5 still finds, it goes here and comes back when rule 5 has
  // its turn, as rules run in ascending order of id.
  vault.run("DELETE FROM project_scope_search_blocks WHERE search_rule_id = ?", ruleId);
  // The values follow the placeholders: project, rule, time and the blocks as JSON. If rule 5
  // holds a block that rule 2 now finds, 2 takes it over because its id is lower; when 5 finds it
  // again, the row stays with 2. The "WHERE true" keeps SQLite from reading ON CONFLICT as part of
  // a join.
  vault.run(KEEP_FOUND_BLOCKS, projectId, ruleId, resolvedAt, JSON.stringify(found));
}

/**
 * A stored type or action that the schema doesn't accept reads as "datastore" or "include" instead
 * of making the whole listing throw.
 */
function toScopeRuleResponse(row: ScopeRuleRow): ScopeRuleResponse {
  return {
    _id: row._id,
    projectId: row.project_id,
    ruleType: ScopeRuleTypeSchema.catch("datastore").parse(row.rule_type),
    action: ScopeRuleActionSchema.catch("include").parse(row.action),
    targetId: row.target_id,
    priority: row.priority,
    createdAt: row.created_at,
    metadata: parseRecord(row.metadata) ?? null,
  };
}

/**
 * An empty object is stored as "{}", while null and undefined become NULL.
 */
function toStoredMetadata(metadata: ProposedScopeRule["metadata"]): string | null {
  return metadata ? JSON.stringify(metadata) : null;
}

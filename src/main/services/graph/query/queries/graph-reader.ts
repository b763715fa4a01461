import type Database from "better-sqlite3";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readsAll } from "../../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import { MANUAL_TAG_KEYS } from "../../tags/tag-entities.ts";
import type { GraphQuestion, NeighborhoodQuestion } from "../graph-questions.ts";
import type { EdgeExplanation, GraphEdge, GraphNode } from "../graph-records.ts";
import { isInTime, limitTime } from "../time-limit.ts";
import { findEvidenceDatastores } from "./find-evidence-datastores.ts";

const isNamedAs = (end: "subject" | "object") => `
  EXISTS (SELECT 1 FROM relation_assertion WHERE ${end}_entity_id = canonical_entity.id AND EXISTS (
    SELECT 1 FROM block INDEXED BY idx_block_datastore
    WHERE _id = source_block_id AND datastore IN (SELECT value FROM json_each(@closedIds))))`;

// An entity has one label for all its sources, which may come from one that is closed. What the user has tagged is named by the user.
const NODE = `
  SELECT id, entity_kind AS kind, canonical_key AS canonicalKey,
    iif(@closedIds IS NOT NULL AND canonical_key IS NOT NULL AND canonical_key NOT LIKE '${MANUAL_TAG_KEYS}'
      AND (${isNamedAs("subject")} OR ${isNamedAs("object")}), canonical_key, canonical_label) AS label
  FROM canonical_entity`;

const EDGE = `
  relation_assertion.id, relation_kind AS kind, subject_entity_id AS subjectId, object_entity_id AS objectId,
  confidence`;

// It only looks into an index of the blocks: reading one takes the longer the larger it is.
const COUNTS = `
  (@datastoreIds IS NULL OR EXISTS (
    SELECT 1 FROM block INDEXED BY idx_block_datastore
    WHERE _id = assertion_evidence.block_id AND datastore IN (SELECT value FROM json_each(@datastoreIds))))`;

// Nearly all assertions are active: without the sign, SQLite might read them all.
const HOLDS = `
  ${isInTime("relation_assertion")} AND +status = 'active'
  AND EXISTS (SELECT 1 FROM assertion_evidence WHERE assertion_id = relation_assertion.id AND ${COUNTS})`;

const relatesAs = (end: "subject" | "object") => `
  EXISTS (SELECT 1 FROM relation_assertion WHERE ${end}_entity_id = canonical_entity.id AND ${HOLDS})`;

// Whoever is limited to some datastores only knows the entities about which these say something.
const IS_VISIBLE = `(@datastoreIds IS NULL OR ${relatesAs("subject")} OR ${relatesAs("object")})`;

const namedAs = (end: "subject" | "object") => `
  SELECT ${end}_entity_id FROM block INDEXED BY idx_block_datastore
    CROSS JOIN assertion_evidence ON block_id = block._id
    CROSS JOIN relation_assertion ON relation_assertion.id = assertion_id
  WHERE datastore IN (SELECT value FROM json_each(@datastoreIds)) AND ${isInTime("block")}`;

const IS_NAMED = `id IN (${namedAs("subject")} UNION ${namedAs("object")})`;
/** Of so few blocks it takes less time to list the entities that they name than to try all entities. */
const MOST_BLOCKS_TO_LIST = 20_000;

const OF_KINDS = "(@edgeKinds IS NULL OR relation_kind IN (SELECT value FROM json_each(@edgeKinds)))";

// Asked for both at once, SQLite would read the relations of all entities.
const relationsAs = (end: "subject" | "object") => `
  SELECT ${EDGE} FROM relation_assertion WHERE ${end}_entity_id = @entityId AND ${HOLDS} AND ${OF_KINDS}`;

// An index knows both ends, so that it takes little time to pass over the many relations that lead elsewhere.
const RELATIONS_AMONG = `
  WITH entity AS MATERIALIZED (
    SELECT value AS id FROM json_each(@entityIds) AS listed
    WHERE @nodeKinds IS NULL OR (SELECT entity_kind FROM canonical_entity WHERE id = listed.value)
      IN (SELECT value FROM json_each(@nodeKinds)))
  SELECT ${EDGE} FROM relation_assertion
  WHERE rowid IN (
      SELECT link.rowid FROM entity CROSS JOIN relation_assertion AS link ON subject_entity_id = entity.id
      WHERE ${isInTime("link")} AND object_entity_id IN (SELECT id FROM entity))
    AND ${HOLDS} AND ${OF_KINDS}`;

const startsWith = (end: "subject" | "object") => `
  SELECT ${EDGE} FROM relation_assertion
  WHERE ${HOLDS} AND relation_kind = @edgeKind
    AND (SELECT entity_kind FROM canonical_entity WHERE id = ${end}_entity_id) = @startKind
  LIMIT @limit`;

interface NodeCondition {
  readonly where: string;
  readonly values: Readonly<Record<string, unknown>>;
  readonly order?: string;
  /** How many of them are needed at most. */
  readonly enough: number;
}

/** Reads a vault's entity graph as one caller may know it, relation by relation, until the time is up. */
export class GraphReader {
  readonly maxRows: number;
  readonly checkTime: () => void;
  readonly #vault: QueryConnection;
  readonly #datastoreIds: string | null;
  /** The datastores that the caller may not read. */
  readonly #closedIds: string | null;
  readonly #statements = new Map<string, Database.Statement>();

  constructor(vault: QueryConnection, question: GraphQuestion) {
    this.maxRows = question.maxTraversalRows;
    this.checkTime = limitTime(vault.raw, question.statementTimeoutMs).checkTime;
    this.#vault = vault;
    const datastoreIds = findEvidenceDatastores(vault, question);
    this.#datastoreIds = datastoreIds ? JSON.stringify(datastoreIds) : null;
    const closedIds = readsAll(question.reader) ? [] : [...findHiddenDatastores(vault.raw, question.reader)];
    this.#closedIds = closedIds.length > 0 ? JSON.stringify(closedIds) : null;
  }

  isVisible(entityId: string): boolean {
    const sql = `SELECT 1 FROM canonical_entity WHERE id = @entityId AND ${IS_VISIBLE}`;
    return this.#vault.get(sql, this.#scoped({ entityId })) !== undefined;
  }

  findNode(id: string): GraphNode | null {
    this.checkTime();
    const sql = `${NODE} WHERE id = @id AND status <> 'deprecated' AND ${IS_VISIBLE}`;
    return this.#vault.get<GraphNode>(sql, this.#scoped({ id, closedIds: this.#closedIds })) ?? null;
  }

  /** In the order of the ids. Those that are gone are left out. */
  loadNodes(ids: Iterable<string>): GraphNode[] {
    const closedIds = this.#closedIds;
    return [...ids]
      .map((id) => this.#vault.get<GraphNode>(`${NODE} WHERE id = @id`, { id, closedIds }))
      .filter((node) => node !== undefined);
  }

  findKind(id: string): string | undefined {
    return this.#vault.get<{ kind: string }>(
      "SELECT entity_kind AS kind FROM canonical_entity WHERE id = ?",
      id,
    )?.kind;
  }

  /** Those that the caller may know. */
  *nodesWhere({ where, values, order = "", enough }: NodeCondition): Generator<GraphNode> {
    const isLimited = this.#datastoreIds !== null;
    const isNamed = isLimited && this.#hasFewBlocks() ? `AND ${IS_NAMED}` : "";
    const sql = `
      SELECT rowid AS row FROM canonical_entity
      WHERE ${isInTime("canonical_entity")} AND ${where} ${isNamed} ${order} LIMIT @rows`;
    // Nobody can tell how many come first of which the caller may not know.
    const rows = this.#iterate<{ row: number }>(sql, {
      ...values,
      ...(isNamed && { datastoreIds: this.#datastoreIds }),
      rows: isLimited ? -1 : enough,
    });
    for (const { row } of rows) {
      this.checkTime();
      const node = this.#vault.get<GraphNode>(
        `${NODE} WHERE rowid = @row AND ${IS_VISIBLE}`,
        this.#scoped({ row, closedIds: this.#closedIds }),
      );
      if (node) yield node;
    }
  }

  /** In both directions. */
  *relationsOf(entityId: string, edgeKinds?: readonly string[]): Generator<GraphEdge> {
    const values = { entityId, edgeKinds: toList(edgeKinds) };
    yield* this.#iterate<GraphEdge>(relationsAs("subject"), this.#scoped(values));
    yield* this.#iterate<GraphEdge>(relationsAs("object"), this.#scoped(values));
  }

  /** Those that begin and end at one of the entities, as far as these are of the right kind. */
  relationsAmong(
    entityIds: readonly string[],
    { edgeKinds, nodeKinds }: Pick<NeighborhoodQuestion, "edgeKinds" | "nodeKinds"> = {},
  ): IterableIterator<GraphEdge> {
    const kinds = { edgeKinds: toList(edgeKinds), nodeKinds: toList(nodeKinds) };
    return this.#iterate<GraphEdge>(
      RELATIONS_AMONG,
      this.#scoped({ entityIds: JSON.stringify(entityIds), ...kinds }),
    );
  }

  relationsFrom(startKind: string, direction: "out" | "in", edgeKind: string, limit: number) {
    const sql = startsWith(direction === "out" ? "subject" : "object");
    return this.#iterate<GraphEdge>(sql, this.#scoped({ startKind, edgeKind, limit }));
  }

  /** How many relations one would have to look at, whether they hold or not. */
  countRelations(entityId: string): number {
    this.checkTime();
    const sql = `
      SELECT (SELECT count(*) FROM relation_assertion WHERE subject_entity_id = @entityId)
        + (SELECT count(*) FROM relation_assertion WHERE object_entity_id = @entityId) AS count`;
    return this.#vault.get<{ count: number }>(sql, { entityId })!.count;
  }

  explainEdge(id: string): EdgeExplanation | null {
    const found = this.#vault.get<GraphEdge & { extractorId: string; extractorVersion: string }>(
      `SELECT ${EDGE}, extractor_id AS extractorId, extractor_version AS extractorVersion
        FROM relation_assertion WHERE id = @id AND ${HOLDS}`,
      this.#scoped({ id }),
    );
    if (!found) return null;
    const { extractorId, extractorVersion, ...edge } = found;
    const evidence = this.#vault.all<{ blockId: number }>(
      `SELECT DISTINCT block_id AS blockId FROM assertion_evidence
        WHERE assertion_id = @id AND ${COUNTS} ORDER BY block_id LIMIT @maxRows`,
      this.#scoped({ id, maxRows: this.maxRows }),
    );
    const evidenceBlockIds = evidence.map(({ blockId }) => blockId);
    return { edge, evidenceBlockIds, extractors: [{ extractorId, extractorVersion }] };
  }

  #hasFewBlocks(): boolean {
    const blocks = this.#vault.all(
      `SELECT 1 FROM block INDEXED BY idx_block_datastore
        WHERE datastore IN (SELECT value FROM json_each(@datastoreIds)) LIMIT 1 OFFSET @most`,
      this.#scoped({ most: MOST_BLOCKS_TO_LIST }),
    );
    return blocks.length === 0;
  }

  #scoped(values: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> {
    return { ...values, datastoreIds: this.#datastoreIds };
  }

  #iterate<Row>(sql: string, values: Readonly<Record<string, unknown>>): IterableIterator<Row> {
    this.checkTime();
    const statement = this.#statements.get(sql) ?? this.#vault.raw.prepare(sql);
    this.#statements.set(sql, statement);
    return statement.iterate(values) as IterableIterator<Row>;
  }
}

const toList = (kinds: readonly string[] | undefined): string | null =>
  kinds?.length ? JSON.stringify(kinds) : null;

import type Database from "better-sqlite3";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { GraphQuestion, NeighborhoodQuestion } from "../graph-questions.ts";
import type { EdgeExplanation, GraphEdge, GraphNode } from "../graph-records.ts";
import { isInTime, limitTime } from "../time-limit.ts";
import { findEvidenceDatastores } from "./find-evidence-datastores.ts";

const NODE = `
  SELECT id, entity_kind AS kind, canonical_label AS label, canonical_key AS canonicalKey FROM canonical_entity`;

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

const OF_KINDS = "(@edgeKinds IS NULL OR relation_kind IN (SELECT value FROM json_each(@edgeKinds)))";

// Asked for both at once, SQLite would read the relations of all entities.
const relationsAs = (end: "subject" | "object") => `
  SELECT ${EDGE} FROM relation_assertion WHERE ${end}_entity_id = @entityId AND ${OF_KINDS} AND ${HOLDS}`;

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
    AND ${OF_KINDS} AND ${HOLDS}`;

const startsWith = (end: "subject" | "object") => `
  SELECT ${EDGE} FROM relation_assertion
  WHERE relation_kind = @edgeKind
    AND (SELECT entity_kind FROM canonical_entity WHERE id = ${end}_entity_id) = @startKind
    AND ${HOLDS} LIMIT @limit`;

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
  readonly #statements = new Map<string, Database.Statement>();

  constructor(vault: QueryConnection, question: GraphQuestion) {
    this.maxRows = question.maxTraversalRows;
    this.checkTime = limitTime(vault.raw, question.statementTimeoutMs).checkTime;
    this.#vault = vault;
    const datastoreIds = findEvidenceDatastores(vault, question);
    this.#datastoreIds = datastoreIds ? JSON.stringify(datastoreIds) : null;
  }

  /** Whoever is limited to some datastores only knows the entities about which these say something. */
  isVisible(entityId: string): boolean {
    if (this.#datastoreIds === null) return true;
    for (const _relation of this.relationsOf(entityId)) return true;
    return false;
  }

  findNode(id: string): GraphNode | undefined {
    return this.#vault.get<GraphNode>(`${NODE} WHERE id = ?`, id);
  }

  /** In the order of the ids. Those that are gone are left out. */
  loadNodes(ids: Iterable<string>): GraphNode[] {
    return [...ids].map((id) => this.findNode(id)).filter((node) => node !== undefined);
  }

  /** Those that the caller may know. */
  *nodesWhere({ where, values, order = "", enough }: NodeCondition): Generator<GraphNode> {
    const sql = `${NODE} WHERE ${isInTime("canonical_entity")} AND ${where} ${order} LIMIT @rows`;
    // Of those that others may not know, nobody can tell how many come first.
    const rows = this.#datastoreIds === null ? enough : -1;
    for (const node of this.#iterate<GraphNode>(sql, { ...values, rows })) {
      if (this.isVisible(node.id)) yield node;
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

// Half a million documents, each written by one of 5,000 people. Many are about one of 30,000 topics, and 200,000 the
// owner of the vault has received.
import Database from "better-sqlite3";
import { VaultReaders } from "../../src/main/services/data-grid/reader/vault-readers.ts";
import { GraphQuery } from "../../src/main/services/graph/query/graph-query.ts";
import type { GraphQuestion } from "../../src/main/services/graph/query/graph-questions.ts";
import { prepareVault } from "./prepared-vault.ts";
import { reportAgainstGoal } from "./report-against-goal.ts";
import { seededRandom } from "./zipf-text.ts";

/**
 * Relations name blocks 1 to this number as their source, so the vault needs blocks with these
 * ids.
 */
const BLOCKS = 200_000;
const DOCUMENTS = 500_000;
const PEOPLE = 5_000;
const TOPICS = 30_000;
const ABOUT_TOPICS = 300_000;
const RECEIVED = 200_000;
const THROUGH_OWNER_GOAL_MS = 1000;

/**
 * Spread into both callers' questions, so the two are timed under the same limits.
 */
const LIMITS = {
  maxTraversalRows: GraphQuery.MAX_TRAVERSAL_ROWS,
  statementTimeoutMs: GraphQuery.STATEMENT_TIMEOUT_MS,
};
const CALLERS: Readonly<Record<string, GraphQuestion>> = {
  "for the user": { scope: "unrestricted", reader: { isForAi: false }, ...LIMITS },
  "for an agent of some sources": {
    ...LIMITS,
    scope: { datastoreIds: [1, 3, 4, 5, 6, 7] },
    reader: { isForAi: true },
  },
};

// As random as real ones, or neighbours would lie side by side.
const idOf = (kind: string, number: string) =>
  `printf('${kind}-%08x-%08x', (${number}) * 2654435761 % 4294967296, ${number})`;

/**
 * SQL text and not a value: it is evaluated for each row's n. For n = 1 it gives
 * Document-9e3779b1-00000001, the same wherever it is used, which is how relations find their
 * entities.
 */
const DOCUMENT = idOf("Document", "n");

/**
 * Counts from 0 to count - 1. A count of 1 yields just the 0, which is the number of the single
 * owner.
 */
const numbers = (count: number) =>
  `WITH RECURSIVE number(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM number WHERE n < ${count - 1})`;

/**
 * The number also goes into last_seen_at, by which findEntities later selects ranges of entities.
 */
const addEntities = (kind: string, count: number) => `
  ${numbers(count)}
  INSERT INTO canonical_entity (id, entity_kind, canonical_label, label_hash, status, first_seen_at, last_seen_at)
    SELECT ${idOf(kind, "n")}, '${kind}', '${kind} ' || n, n, 'active', 1, n FROM number;`;

/**
 * Subject and object are SQL expressions over n. The source blocks start over after the last one:
 * n = 200,000 names block 1 again.
 */
const addRelations = (relation: string, count: number, subject: string, object: string) => `
  ${numbers(count)}
  INSERT INTO relation_assertion (id, subject_entity_id, relation_kind, object_entity_id, extractor_id,
      extractor_version, source_block_id, evidence_code, confidence, status, first_observed_at, last_observed_at)
    SELECT ${idOf(relation, "n")}, ${subject}, '${relation}', ${object}, 'metadata', '1',
      1 + n % ${BLOCKS}, 'metadata', 1, 'active', 1, 1 FROM number;`;

/**
 * Multiplying by 7919 spreads neighbouring documents over different people: document 1 goes to
 * person 2919. Each person ends up with 100 documents and each topic with 10. Relations count
 * documents from 0, so those received all have a topic too, and those from 300,000 on have nothing
 * but their writer.
 */
const GRAPH = `
  ${addEntities("Document", DOCUMENTS)}
  ${addEntities("Person", PEOPLE)}
  ${addEntities("Topic", TOPICS)}
  ${addEntities("Owner", 1)}
  ${addRelations("WRITTEN_BY", DOCUMENTS, DOCUMENT, idOf("Person", `n * 7919 % ${PEOPLE}`))}
  ${addRelations("ABOUT", ABOUT_TOPICS, DOCUMENT, idOf("Topic", `n * 7919 % ${TOPICS}`))}
  ${addRelations("RECEIVED", RECEIVED, idOf("Owner", "0"), DOCUMENT)}
  INSERT INTO assertion_evidence SELECT id, source_block_id, 'metadata', 1 FROM relation_assertion;`;

/** Prints how long the graph takes to answer, for somebody who may see everything and for an agent that may not. */
export async function askMillionRelations(): Promise<void> {
  const path = prepareVault("graph", BLOCKS, GRAPH);
  const { received, topics, unrelated } = findEntities(path);
  const readers = new VaultReaders();
  for (const [who, question] of Object.entries(CALLERS)) {
    console.log(`${who}:`);
    // The options come last and so win over the question and the two hops.
    const surround = (seed: string, options: object = {}) =>
      readers.read(path, "graphNeighborhood", { ...question, seed, maxHops: 2, ...options });
    const connect = (from: string, to: string) => readers.read(path, "graphPath", { ...question, from, to });
    // Wrapped in a function, so each call draws a new topic instead of repeating one question.
    await reportAgainstGoal("  neighbourhood", () => surround(topics()));
    await reportAgainstGoal("  large neighbourhood", () => surround(topics(), { limit: 1000 }));
    await reportAgainstGoal("  path", () => connect(topics(), topics()));
    // Any two received documents are joined through the owner, a node with 200,000 relations.
    await reportAgainstGoal("  path over the owner", () => connect(received(), received()));
    await reportAgainstGoal("  neighbourhood over the owner", () => surround(received()));
    const topicsOnly = () => surround(received(), { nodeKinds: ["Topic"] });
    await reportAgainstGoal("  topics over the owner", topicsOnly, THROUGH_OWNER_GOAL_MS);
    // Such documents are tied only to their writer, so a path between them has to leave through a
    // person.
    await reportAgainstGoal("  far away", () => connect(unrelated(), unrelated()), THROUGH_OWNER_GOAL_MS);
  }
  await readers.shutdown();
}

/** Each answers another entity at every call. */
function findEntities(path: string) {
  const vault = new Database(path, { readonly: true });
  const random = seededRandom(1);
  // Takes up to `count` entities whose number is at least `first`. For the unrelated documents,
  // the count exceeds what is left, so the list simply ends with the last document.
  const pickFrom = (kind: string, first: number, count: number) => {
    const ids = vault
      .prepare<unknown[], string>(
        "SELECT id FROM canonical_entity WHERE entity_kind = ? AND last_seen_at >= ? ORDER BY last_seen_at LIMIT ?",
      )
      .pluck()
      .all(kind, first, count);
    // All three pickers share one generator, so what one of them answers depends on the calls to
    // the others.
    return () => ids[Math.floor(random() * ids.length)]!;
  };
  const entities = {
    topics: pickFrom("Topic", 0, TOPICS),
    received: pickFrom("Document", 0, RECEIVED),
    unrelated: pickFrom("Document", ABOUT_TOPICS, DOCUMENTS),
  };
  // The pickers work on lists of ids already read and no longer need the connection.
  vault.close();
  return entities;
}

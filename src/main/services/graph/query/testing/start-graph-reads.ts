/*
 * Sets up a vault with the graph's reading actions and gives tests the means to fill and question
 * it. `relate` writes all the rows that a relation needs to be found, and `draw` makes answers
 * easy to compare. The events end up in one array, which a test can look at after its calls.
 */
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { startVaultActions, VAULT } from "../../../block-navigation/testing/start-vault-actions.ts";
import { createGraphReadActions, type GraphReadEvent } from "../create-graph-read-actions.ts";
import { GraphQuery, type GraphQueryParts } from "../graph-query.ts";

/** Offers the reading actions on a graph whose entities are told by their names, and relations by "subject object". */
export async function startGraphReads({
  isSwitchedOff = false,
  ...limits
}: Partial<GraphQueryParts> & { readonly isSwitchedOff?: boolean } = {}) {
  const events: GraphReadEvent[] = [];
  const actions = await startVaultActions(({ threads }) =>
    createGraphReadActions({
      isSwitchedOff,
      // The limits come last, so a test can replace any part of the query, the vault and threads
      // included.
      getGraphQuery: () => new GraphQuery({ vaultId: VAULT, threads, ...limits }),
      publishGraphReadEvent: (event) => events.push(event),
    }),
  );
  const { vault, addBlock, notes, ask } = actions;
  // Counts up so that no two entities tie when sorted by when they were last seen: the one added
  // last comes first, unless a test sets `last_seen_at` itself.
  let lastSeen = 0;
  const addEntity = (id: string, entity_kind = "Person", values: object = {}) => {
    const entity = {
      id,
      entity_kind,
      canonical_label: id,
      canonical_key: null,
      label_hash: id,
      status: "active",
    };
    addRow(vault, "canonical_entity", { ...entity, last_seen_at: ++lastSeen, ...values });
  };
  return {
    ...actions,
    events,
    addEntity,
    /** Entities that are not there yet are people. */
    relate(subject: string, object: string, { kind = "KNOWS", datastore = notes, status = "active" } = {}) {
      // Entities that exist are left as they are, so a test that needs another kind calls
      // `addEntity` before relating them.
      for (const id of [subject, object]) {
        if (!vault.get("SELECT 1 FROM canonical_entity WHERE id = ?", id)) addEntity(id);
      }
      // Each relation gets a block of its own, whose datastore decides which scopes can see the
      // relation.
      const source_block_id = addBlock(`${subject} ${object}`, { datastore });
      addRow(vault, "relation_assertion", {
        id: `${subject} ${object}`,
        subject_entity_id: subject,
        object_entity_id: object,
        relation_kind: kind,
        status,
        source_block_id,
        extractor_id: "notes",
        extractor_version: "1",
      });
      // A relation without evidence doesn't hold for the reader, even if it is active, so this row
      // can't be left out.
      const evidence = { assertion_id: `${subject} ${object}`, evidence_kind: "metadata" };
      addRow(vault, "assertion_evidence", { ...evidence, block_id: source_block_id });
      return source_block_id;
    },
    /** Answers the ids of nodes and edges, which come in no order, or the message of a failure. */
    async draw(action: string, input: object, caller?: Parameters<typeof ask>[2]) {
      const answer = await ask(`graph.read.${action}`, input, caller);
      // Messages and null pass unchanged, which lets a test match the text of a failure directly.
      if (answer === null || typeof answer !== "object") return answer;
      const { nodes, edges, truncated } = answer as Record<string, { id: string }[]>;
      // A single node has neither list, so it comes out as two empty ones; use `ask` to look at
      // its fields.
      const idsOf = (list: readonly { id: string }[] = []) => list.map(({ id }) => id).toSorted();
      return { nodes: idsOf(nodes), edges: idsOf(edges), truncated };
    },
  };
}

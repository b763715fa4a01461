/*
 * Fills a vault with a few people and relations in each test, then asks the graph's reading
 * actions about them. Most questions go through `ask`, or through `draw`, which boils the answer
 * down to sorted ids; one test goes through the MCP adapter to see the text that a client gets.
 * Relations are told by "subject object", so "Ann Bob" is both an edge id and a hint at its ends.
 */
import { expect, it } from "vitest";
import { USER } from "../../block-navigation/testing/start-vault-actions.ts";
import { McpToolAdapter } from "../../mcp-bridge/tools/mcp-tool-adapter.ts";
import { startGraphReads } from "./testing/start-graph-reads.ts";

it("explains a relation with the blocks that state it", async () => {
  const { addDatastore, relate, ask, vault } = await startGraphReads();
  const blockId = relate("Ann", "Bob");
  const other = relate("Ann", "Cleo", { datastore: addDatastore() });
  // Both blocks now state "Ann Bob", one from each datastore, which is what lets the scope below
  // make a difference.
  vault.run("UPDATE assertion_evidence SET assertion_id = 'Ann Bob'");
  const explain = (input: object = {}) => ask("graph.read.explainEdge", { edgeId: "Ann Bob", ...input });
  expect(await explain()).toMatchObject({
    edge: { id: "Ann Bob", kind: "KNOWS", subjectId: "Ann", objectId: "Bob" },
    evidenceBlockIds: [blockId, other],
    extractors: [{ extractorId: "notes", extractorVersion: "1" }],
  });
  // The edge still holds, since one block within the scope is enough, but the block from the other
  // datastore is no longer listed.
  expect(await explain({ scope: { datastoreIds: ["1"] } })).toMatchObject({ evidenceBlockIds: [blockId] });
  // Evidence alone doesn't keep a relation: it also has to be active, or it is explained like one
  // that doesn't exist.
  vault.run("UPDATE relation_assertion SET status = 'retracted'");
  expect(await explain()).toBeNull();
});

it("goes by the outer scope of a pattern, which callers from outside have to give", async () => {
  const { addDatastore, relate, notes, draw } = await startGraphReads();
  const archive = addDatastore();
  relate("Ann", "Bob");
  relate("Ann", "Cleo", { datastore: archive });
  const scopeOf = (id: number) => ({ datastoreIds: [String(id)] });
  const steps = [{ direction: "out", edgeKind: "KNOWS" }];
  const pattern = { startKind: "Person", steps, scope: scopeOf(notes) };
  expect(await draw("traverse", { pattern })).toMatchObject({ edges: ["Ann Bob"] });
  const outside = { ...USER, surface: "mcp" } as const;
  // The scope inside the pattern doesn't count as one here, although it was enough for the user
  // above.
  expect(await draw("traverse", { pattern }, outside)).toMatch("needs a scope");
  const scope = scopeOf(archive);
  // The two scopes contradict each other on purpose: the answer comes from the archive, so the
  // outer one wins.
  expect(await draw("traverse", { pattern, scope }, outside)).toMatchObject({ edges: ["Ann Cleo"] });
});

it("says below an empty answer that the graph is switched off", async () => {
  const { registry, relate } = await startGraphReads({ isSwitchedOff: true });
  const adapter = new McpToolAdapter({ registry, contextService: () => undefined });
  const read = async (name: string, input: object) => {
    const { content } = await adapter.dispatch(`graph_read_${name}`, { ...input }, USER.ctx);
    return content[0]?.text;
  };
  const scope = { datastoreIds: ["1"] };
  const note = "The entity graph is switched off, so this doesn’t tell who is in the vault.";
  expect(await read("findNode", { id: "Ann" })).toContain(note);
  expect(await read("findNodes", { kind: "Person", scope })).toContain(note);
  // With one relation there are people to list, so the answer is no longer empty and needs no
  // note, though the switch hasn't changed.
  relate("Ann", "Bob");
  expect(await read("findNodes", { kind: "Person", scope })).not.toContain(note);
});

it("reports how much was read, unless reading failed", async () => {
  const { events, relate, draw, vault } = await startGraphReads();
  for (const friend of ["Bob", "Cleo", "Dan"]) relate("Ann", friend);
  await draw("findNode", { id: "nobody" });
  // Ann has three relations, and reading stops at the second, hence a truncated answer in the
  // bucket 2-10.
  await draw("neighborhood", { seed: "Ann", maxHops: 1, limit: 2 });
  // Without steps this finds people but no edges, and the bucket 0 shows that only edges are
  // counted here.
  await draw("traverse", { pattern: { startKind: "Person", steps: [] } });
  expect(events).toMatchObject([
    { actionId: "graph.read.findNode", vaultId: "vault-1a", resultBucket: "0", truncated: false },
    { actionId: "graph.read.neighborhood", resultBucket: "2-10", truncated: true },
    { actionId: "graph.read.traverse", resultBucket: "0", truncated: false },
  ]);
  // This breaks the vault for every later read of entities, so it has to stay the last step.
  vault.run("ALTER TABLE canonical_entity RENAME TO gone");
  expect(await draw("findNode", { id: "Ann" })).toMatch("no such table");
  expect(events).toHaveLength(3);
});

import { describe, expect, it } from "vitest";
import { agentOf, type Caller, USER } from "../../block-navigation/testing/start-vault-actions.ts";
import type { GraphNode } from "./graph-records.ts";
import { startGraphReads } from "./testing/start-graph-reads.ts";

describe("neighborhood", () => {
  it("holds what is near, and how that is related to each other", async () => {
    const { addEntity, relate, draw } = await startGraphReads();
    addEntity("plan", "Document");
    relate("plan", "Ann", { kind: "WRITTEN_BY" });
    relate("Bob", "plan", { kind: "READ" });
    relate("Bob", "Ann");
    relate("Ann", "Cleo");
    relate("Cleo", "Dan");
    relate("plan", "Eve", { status: "retracted" });
    const near = (options: object) => draw("neighborhood", { seed: "plan", maxHops: 1, ...options });

    const triangle = { nodes: ["Ann", "Bob", "plan"], edges: ["Bob Ann", "Bob plan", "plan Ann"] };
    expect(await near({})).toEqual({ ...triangle, truncated: false });
    expect(await near({ limit: 3 })).toEqual({ ...triangle, truncated: true });
    expect(await near({ maxHops: 2 })).toMatchObject({ nodes: ["Ann", "Bob", "Cleo", "plan"] });
    expect(await near({ nodeKinds: ["Person"] })).toMatchObject({
      nodes: ["Ann", "Bob", "plan"],
      edges: ["Bob Ann"],
    });
    expect(await near({ maxHops: 2, edgeKinds: ["READ"] })).toMatchObject({ edges: ["Bob plan"] });
    expect(await near({ seed: "nobody" })).toEqual({ nodes: [], edges: [], truncated: false });
  });

  it("is cut off when it takes too long", async () => {
    const { relate, draw } = await startGraphReads({ statementTimeoutMs: 0 });
    relate("Ann", "Bob");
    const near = await draw("neighborhood", { seed: "Ann", maxHops: 1 });
    expect(near).toEqual({ nodes: ["Ann"], edges: [], truncated: true });
    expect(await draw("shortestPath", { from: "Ann", to: "Bob" })).toBeNull();
    expect(await draw("findNode", { id: "Ann" })).toBeNull();
  });
});

it("lists the entities of a kind, and the relations that begin or end at them", async () => {
  const { addEntity, relate, ask, draw } = await startGraphReads({ maxTraversalRows: 3 });
  for (const name of ["garden", "Gardener", "sea", "old garden"]) addEntity(name, "Topic");
  addEntity("gardens", "Topic", { status: "deprecated" });
  relate("Ann", "sea", { kind: "LIKES" });
  relate("sea", "garden", { kind: "LIKES" });
  const list = async (filter?: object) => {
    const { nodes } = (await ask("graph.read.findNodes", { kind: "Topic", filter })) as {
      nodes: { id: string }[];
    };
    return nodes.map(({ id }) => id);
  };
  expect(await list()).toEqual(["old garden", "sea", "Gardener"]);
  expect(await list({ label: "GARDEN" })).toEqual(["Gardener", "garden"]);
  expect(await list({ offset: 1, limit: 1 })).toEqual(["sea"]);

  const follow = (...directions: string[]) =>
    draw("traverse", {
      pattern: {
        startKind: "Topic",
        steps: directions.map((direction) => ({ direction, edgeKind: "LIKES" })),
      },
    });
  expect(await follow("out")).toEqual({ nodes: ["garden", "sea"], edges: ["sea garden"], truncated: false });
  expect(await follow("in", "out")).toMatchObject({ edges: ["Ann sea", "sea garden"] });
  expect(await follow()).toMatchObject({ edges: [], truncated: true });
});

describe("shortestPath", () => {
  const pathOf = (answer: unknown) =>
    (answer as { nodes: { id: string }[] } | null)?.nodes.map(({ id }) => id).join(" ");

  it("names the entities from one end to the other", async () => {
    const { relate, ask } = await startGraphReads();
    for (const pair of ["d c", "b c", "b a", "d e", "f e", "f g", "g h", "m n"]) {
      const [subject, object] = pair.split(" ");
      relate(subject!, object!);
    }
    const find = async (from: string, to: string, maxHops?: number) =>
      pathOf(await ask("graph.read.shortestPath", { from, to, maxHops }));
    expect(await find("a", "d")).toBe("a b c d");
    expect(await find("d", "a")).toBe("d c b a");
    expect(await find("a", "g")).toBe("a b c d e f g");
    expect(await find("a", "a")).toBe("a");
    expect(await find("a", "d", 2)).toBeUndefined();
    // More steps than anybody gets.
    expect(await find("a", "h", 50)).toBeUndefined();
    expect(await find("a", "m")).toBeUndefined();
    expect(await find("a", "nobody")).toBeUndefined();
  });

  it("leads over an entity with more relations than it may look at", async () => {
    const { relate, ask } = await startGraphReads({ maxTraversalRows: 5 });
    for (let person = 0; person < 20; person += 1) relate(`person-${person}`, "club");
    relate("person-3", "Ann");
    relate("person-19", "Bob");
    const path = await ask("graph.read.shortestPath", { from: "Ann", to: "Bob" });
    expect(pathOf(path)).toBe("Ann person-3 club person-19 Bob");
  });
});

it("tells nobody how a source that is closed to them calls an entity", async () => {
  const { addDatastore, addEntity, ask, notes, relate } = await startGraphReads();
  const diary = addDatastore({ ai_access: "denied" });
  const key = '["email","x@clinic.example"]';
  addEntity("doctor", "Person", { canonical_label: "Dr. Secret, oncologist", canonical_key: key });
  addEntity("Ann", "Person", { canonical_key: "ann" });
  addEntity("health", "Tag", { canonical_key: '["manual-tag",7]' });
  relate("health", "Cleo", { datastore: diary });
  relate("doctor", "Ann");
  relate("health", "Ann");
  relate("Cleo", "doctor", { datastore: diary });
  relate("Cleo", "Ann");
  const agent = agentOf(notes);
  const scope = { datastoreIds: [String(notes)] };
  const labelsOf = async (caller: Caller, action: string, input: object) => {
    const { nodes } = (await ask(`graph.read.${action}`, { ...input, scope }, caller)) as {
      nodes: GraphNode[];
    };
    return nodes.map(({ label }) => label).toSorted();
  };
  const people = { kind: "Person" };
  expect(await labelsOf(agent, "findNodes", people)).toEqual(["Ann", "Cleo", key]);
  expect(await labelsOf(agent, "neighborhood", { seed: "doctor", maxHops: 1 })).toEqual(["Ann", key]);
  expect(await labelsOf(agent, "findNodes", { kind: "Tag" })).toEqual(["health"]);
  const search = { ...people, filter: { label: "Dr." } };
  expect(await labelsOf(agent, "findNodes", search)).toEqual([]);
  expect(await labelsOf(USER, "findNodes", search)).toEqual(["Dr. Secret, oncologist"]);
});

it("shows each caller only what the datastores say that are there for it", async () => {
  const { addDatastore, addEntity, relate, notes, draw } = await startGraphReads();
  const archive = addDatastore({ name: "Archive" });
  const secrets = addDatastore({ ai_access: "denied" });
  relate("Ann", "Bob");
  relate("Ann", "Cleo", { datastore: archive });
  relate("Ann", "Dan", { datastore: secrets });
  addEntity("Eve");
  const list = async (caller: Parameters<typeof draw>[2], ...datastoreIds: number[]) => {
    const scope = datastoreIds.length ? { datastoreIds: datastoreIds.map(String) } : undefined;
    const found = await draw("findNodes", { kind: "Person", scope }, caller);
    return typeof found === "string" ? "refused" : (found as { nodes: string[] }).nodes.join(" ");
  };
  const outside = { ...USER, surface: "mcp" } as const;
  expect(await list(USER)).toBe("Ann Bob Cleo Dan Eve");
  expect(await list(USER, secrets, archive)).toBe("Ann Cleo Dan");
  expect(await list(outside)).toBe("refused");
  expect(await list(outside, secrets, archive)).toBe("Ann Cleo");
  expect(await list(agentOf(notes, archive), archive, secrets)).toBe("Ann Cleo");
  expect(await list(agentOf(notes), archive)).toBe("");
  expect(await list(agentOf(), notes)).toBe("refused");

  const lookUp = (id: string, caller = outside as Parameters<typeof draw>[2]) =>
    draw("findNode", { id }, caller);
  expect(await lookUp("Dan", USER)).not.toBeNull();
  expect(await lookUp("Dan")).toBeNull();
  expect(await lookUp("Cleo", agentOf(notes))).toBeNull();
  expect(await draw("explainEdge", { edgeId: "Ann Dan" }, outside)).toBeNull();
  const near = { seed: "Ann", maxHops: 1, scope: { datastoreIds: [String(notes)] } };
  expect(await draw("neighborhood", near, agentOf(notes, archive))).toMatchObject({ edges: ["Ann Bob"] });
  expect(await draw("neighborhood", { ...near, seed: "Cleo" }, USER)).toMatchObject({ nodes: [] });
});

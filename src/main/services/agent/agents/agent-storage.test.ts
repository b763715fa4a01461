/*
 * Runs the agent storage against a temporary actors database that is made anew for each test, so
 * rows never carry over from one to the next. The first group follows the default agent through
 * creation, upkeep of its settings and prompt, and the choice of another default. The second
 * follows single rows on their way into the database and back out as configurations. The last test
 * fills one table with project and connection agents and asks each lookup for its share. Several
 * tests compare refreshed instructions with the present default prompt, so a change to its
 * examples has to be matched here.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { z } from "zod";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { addRow } from "../../../database/testing/add-row.ts";
import { addUser, tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { QueryFilterInputSchema } from "../../vault-query/filtering/create-query-filter-action.ts";
import { LexicalSearchInputSchema } from "../../vault-query/lexical/lexical-search-schemas.ts";
import { AgentBindingImmutableError } from "../errors/agent-binding-errors.ts";
import { type AgentRow, UNSET_COLUMNS } from "./agent-row.ts";
import { AgentStorage } from "./agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "./default-system-agent.ts";
import { DEFAULT_SYSTEM_PROMPT, refreshInstructions } from "./default-system-prompt.ts";
import { loadStoredAgents } from "./load-stored-agents.ts";

let database: DatabaseAPI;
let storage: AgentStorage;

beforeEach(async () => {
  database = await tempActorsDatabase();
  storage = new AgentStorage(database);
});

/**
 * Has a model because a row without one can't become a configuration. The details come last, so a
 * case can override any column, even with null.
 */
function row(details: Partial<AgentRow> = {}): AgentRow {
  return {
    ...UNSET_COLUMNS,
    id: "mira",
    name: "Mira",
    model: "gpt-5.5",
    created_at: 1,
    updated_at: 1,
    ...details,
  };
}

const idsOf = (rows: readonly AgentRow[]) => rows.map(({ id }) => id);

describe("The default agent", () => {
  it("is created once, and keeps what the user has chosen", async () => {
    // Both calls find no row at first. The one that writes second must look again within its write
    // and return the row of the other.
    const [created, again] = await Promise.all([
      storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT),
      storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT),
    ]);
    expect(again).toEqual(created);
    // A list without ids is stored as null, not as "[]".
    expect(created).toMatchObject({ tool_ids: null, workflow_ids: '["smart-sql-query-workflow-v2"]' });
    expect(await storage.toConfiguration(created)).toEqual(DEFAULT_SYSTEM_AGENT);
    await storage.updateAgent(created.id, { model: "claude-opus-4-6", instructions: "Answer in verse." });
    // Nothing is outdated this time, so the user's model and text come back untouched.
    expect(await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT)).toMatchObject({
      model: "claude-opus-4-6",
      instructions: "Answer in verse.",
    });
  });

  it("is given what the application maintains", async () => {
    const { id } = await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT);
    // Makes an older prompt: the access section gets revision 0 and another text. The pattern
    // takes in the bracket that opens the closing tag, which is why the replacement ends with one.
    const old = DEFAULT_SYSTEM_PROMPT.replace(
      /<access revision="\d+">[^<]*</,
      '<access revision="0">Guess.<',
    );
    await storage.updateAgent(id, {
      model: null,
      instructions: `${old}\nAnswer in verse.`,
      tool_ids: '["block-details","notes"]',
    });
    // The null model is filled in, the old section is replaced and "block-details" is dropped,
    // while the user's own line and "notes" stay.
    expect(await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT)).toMatchObject({
      model: DEFAULT_SYSTEM_AGENT.model,
      instructions: `${DEFAULT_SYSTEM_PROMPT}\nAnswer in verse.`,
      tool_ids: '["notes"]',
    });
  });

  it("shows filters that searches know, also in instructions that were stored or copied before", async () => {
    const former = `<example question="Look through my bookmarks for recipes">{"datasourceIds": ["the id of the datasource of bookmarks"]}</example>`;
    // Has the same outdated shape but the user's own question, so it must survive the refresh.
    const own = `<example question="My letters?">{"datasourceIds": ["letters"]}</example>`;
    const { id } = await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT);
    await storage.updateAgent(id, { instructions: `${former}\n${own}` });
    await storage.createAgent(row({ instructions: former }));
    const agents = await loadStoredAgents(storage);
    // The default agent's instructions are two lines and the copy's is one, which gives the
    // refreshed example, the user's own and the refreshed copy. The gap skips the user's.
    const [current, , copied] = agents.flatMap(({ instructions }) => instructions.split("\n"));
    expect(agents[0]?.instructions).toBe(`${current}\n${own}`);
    expect(copied).toBe(current);
    expect(DEFAULT_SYSTEM_PROMPT).toContain(current);

    const ofJune = /<example question="What did I have in June\?">.*\n */;
    const withoutJune = DEFAULT_SYSTEM_PROMPT.replace(ofJune, "");
    const beforeJune = withoutJune.replace(" with the offset of the user's time zone", "");
    // Without both the example and the time zone wording, the text counts as a former default and
    // is brought up to date.
    expect(refreshInstructions(beforeJune)).toBe(DEFAULT_SYSTEM_PROMPT);
    // With the new wording there and just the example gone, the text is left alone.
    expect(refreshInstructions(withoutJune)).toBe(withoutJune);

    const ofNews = `<example question="What is new in my work mail since then?">{"scope":{"predicates":[{"type":"datastore-in","datastoreIds":[3]},{"type":"edited-after","ts":"2026-03-01T00:00:00Z"}]}}</example>`;
    // Takes the entry predicate out of every example and the sort out of the first that has it,
    // which gives another former prompt.
    const ofAllBlocks = DEFAULT_SYSTEM_PROMPT.replaceAll('{"type":"is-entry-eq","value":true},', "").replace(
      ',"sort":{"field":"time","direction":"asc"}',
      "",
    );
    expect(refreshInstructions(ofAllBlocks)).toBe(DEFAULT_SYSTEM_PROMPT);
    // Goes back a step further from there: no tool names or queries, "scope" in place of "filter",
    // and the news example put before the one of June. The lookahead leaves June's example in
    // place, and the captured line break and indentation are used on both sides of the new one.
    const beforeTools = ofAllBlocks
      .replaceAll(/vault\.[a-z.]* (?=\{)|"query":"[^"]*",/g, "")
      .replaceAll('{"filter":', '{"scope":')
      .replace(/(\n *)(?=<example question="What did I have in June\?">)/, `$1${ofNews}$1`);
    expect(refreshInstructions(beforeTools)).toBe(DEFAULT_SYSTEM_PROMPT);
  });

  it("shows calls that their tools understand", () => {
    // The examples carry no vault id, so the schemas must accept them without one.
    const inputs: Record<string, z.ZodType> = {
      "vault.search.lexical": LexicalSearchInputSchema.omit({ vaultId: true }),
      "vault.query.filter": QueryFilterInputSchema.omit({ vaultId: true }),
    };
    const examples = [...DEFAULT_SYSTEM_PROMPT.matchAll(/<example [^>]*>(\S+) (.*)<\/example>/g)];
    // Without the count, a pattern that matches nothing would let the loop pass unnoticed.
    expect(examples).toHaveLength(4);
    for (const [, tool = "", json = ""] of examples) {
      const input = JSON.parse(json);
      // A tool that isn't in the table gives undefined and fails. A key that the schema drops
      // would be missing from the result, while defaults that it adds do no harm.
      expect(inputs[tool]?.parse(input)).toMatchObject(input);
    }
  });

  it("is one at a time, whatever is asked for", async () => {
    await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT);
    await storage.createAgent(row());
    await storage.setDefaultAgent("mira");
    expect((await storage.getDefaultAgent())?.id).toBe("mira");
    // The unknown id is noticed after the old default has lost its mark, so the next expectation
    // holds only if the whole write is undone.
    await expect(storage.setDefaultAgent("nobody")).rejects.toThrow("Agent not found: nobody");
    expect((await storage.getDefaultAgent())?.id).toBe("mira");
  });
});

describe("An agent", () => {
  // The damaged row has one text that isn't JSON and one that is JSON but no valid grant; both are
  // left out without an error. A prompt with empty content counts as missing, so the agent's own
  // instructions apply.
  it.each<[string, Partial<AgentRow>, object]>([
    ["without settings", {}, { toolIds: [], instructions: "", trustLevel: "sandboxed" }],
    ["with damaged settings", { tool_ids: "not json", autonomy_memory: '{"a":{}}' }, { toolIds: [] }],
    ["whose prompt is empty", { system_prompt_id: "empty", instructions: "Own" }, { instructions: "Own" }],
    ["with a prompt", { system_prompt_id: "poet", instructions: "Own" }, { instructions: "Rhyme." }],
    ["of a user", { owner_id: "ada" }, { trustLevel: "trusted" }],
  ])("%s is read as it was meant", async (_case, details, expected) => {
    addUser(database, "ada");
    addRow(database.get("actors.db"), "prompts", { id: "empty", content: "" });
    addRow(database.get("actors.db"), "prompts", { id: "poet", content: "Rhyme." });
    const config = await storage.toConfiguration(await storage.createAgent(row(details)));
    expect(config).toMatchObject(expected);
    expect(config.autonomyMemory).toBeUndefined();
  });

  it("loses no grant and no policy on its way through the database", async () => {
    // Grants are handed over as JSON text, policies as an object that the storage turns into text
    // and back. Updating the one must leave the other alone.
    const grants = { "note.write": { sideEffectClass: "write" as const, grantedAt: 5 } };
    await storage.createAgent(row({ autonomy_memory: JSON.stringify(grants) }));
    const updated = await storage.updateAgent("mira", { action_policies: { "note.write": "block" } });
    expect(updated?.action_policies).toEqual({ "note.write": "block" });
    expect((await storage.toConfiguration(updated!)).autonomyMemory).toEqual(grants);
  });

  it("never moves to another project or vault", async () => {
    await storage.createAgent(row());
    // The key alone is refused, even with an undefined value that would never be written.
    await expect(storage.updateAgent("mira", { project_id: undefined })).rejects.toThrow(
      AgentBindingImmutableError,
    );
    await expect(storage.updateAgent("mira", { vault_id: "v2" })).rejects.toThrow(AgentBindingImmutableError);
    expect(await storage.updateAgent("nobody", { name: "New" })).toBeNull();
  });
});

it("Agents are found by what they work for", async () => {
  // Only the date is faked, so timers that a write may wait for still run. The two agents get 10
  // and 20 as their time of creation.
  vi.useFakeTimers({ now: 10, toFake: ["Date"] });
  try {
    await storage.insertProjectAgent({ id: "project:v1:7", name: "A", vaultId: "v1", projectId: 7 });
    vi.setSystemTime(20);
    await storage.insertConnectionAgent({ id: "connection:v1", name: "B", vaultId: "v1" });
  } finally {
    vi.useRealTimers();
  }
  // These two rows name their vault and project in the id alone; both columns are null.
  await storage.createAgent(row({ id: "project:v1:8", created_at: 30 }));
  await storage.createAgent(row({ id: "project:v10:1", created_at: 40, is_system: true }));
  // This filter goes by the vault column, so "project:v1:8" isn't among them.
  expect(idsOf(await storage.listAgents({ vaultId: "v1" }))).toEqual(["connection:v1", "project:v1:7"]);
  expect(idsOf(await storage.listAgents({ systemOnly: true }))).toEqual(["project:v10:1"]);
  // False lifts the restriction; it doesn't ask for agents that aren't the system's.
  expect(await storage.listAgents({ systemOnly: false })).toHaveLength(4);
  // Goes by the id, so the row without a vault column is found, and "project:v10:1" isn't taken
  // for one of v1.
  expect(idsOf(await storage.listProjectAgentsForVault("v1"))).toEqual(["project:v1:8", "project:v1:7"]);
  expect(await storage.listProjectAgentsForVault("")).toEqual([]);
  expect(idsOf(await storage.listAgentsWithProjectBinding())).toEqual([
    "project:v10:1",
    "project:v1:8",
    "project:v1:7",
  ]);
  // The number 7 finds the project id that was stored as text.
  expect((await storage.getAgentByProjectId(7, "v1"))?.id).toBe("project:v1:7");
  // A connection's agent is inserted without a model, which has to be filled in before the
  // conversion.
  await expect(storage.toConfiguration((await storage.getAgent("connection:v1"))!)).rejects.toThrow(
    "NULL model",
  );
});

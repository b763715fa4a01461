/*
 * Sends inputs through a registry with two actions that share one schema, of which only one is
 * marked as a query, to see whose unknown fields are refused and with which words.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { agentContext, userContext } from "../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../action-registry.ts";
import { testAction } from "../testing/test-action.ts";

/**
 * Makes the check go through a default, an array and a union before it reaches the predicates. The
 * keys of labels are free, so nothing below them can be unknown.
 */
const inputSchema = z.object({
  vaultId: z.string().optional(),
  filter: z
    .object({
      predicates: z.array(
        z.discriminatedUnion("type", [
          z.object({ type: z.literal("before"), ts: z.string() }),
          z.object({ type: z.literal("in"), ids: z.array(z.int()) }),
        ]),
      ),
    })
    .default({ predicates: [] }),
  labels: z.record(z.string(), z.unknown()).optional(),
});

const VAULT = "vault-1";
const agent = agentContext("sandboxed", VAULT);
const user = userContext(VAULT);

const registry = new ActionRegistry();
registry.register(testAction({ id: "note.count", isQuery: true, inputSchema }));
registry.register(testAction({ id: "note.get", inputSchema }));

// The second predicate is measured by the option of the union that it fits, "in", which has no ts,
// though "before" has one. The vault passes at any depth and is left out of the fields that the
// message lists.
it.each([
  [
    "a filter under another name",
    { scope: {} },
    'note.count has no field "scope". It takes: filter, labels.',
  ],
  [
    "a field that only another predicate has",
    {
      filter: {
        predicates: [
          { type: "before", ts: "2024" },
          { type: "in", ids: [1], ts: "2024" },
        ],
      },
    },
    'note.count has no field "ts" in filter.predicates[1]. It takes: type, ids.',
  ],
  ["free keys", { labels: { scope: { ids: [] } } }, undefined],
  ["the vault", { vaultId: VAULT, filter: { predicates: [], vaultId: VAULT } }, undefined],
])("a model that counts can name %s, or learns that it can't", async (_, input, refusal) => {
  const result = await registry.invoke("note.count", input, agent, { surface: "in-app" });
  expect(result).toMatchObject(
    refusal ? { error: { type: "validation", message: refusal } } : { success: true },
  );
});

it("refuses unknown fields to programs outside, but neither to people nor where one thing is read", async () => {
  // The actor is a user throughout, so only the surface "mcp" can bring the check about.
  const call = async (actionId: string, surface: "mcp" | "in-app") =>
    (await registry.invoke(actionId, { scope: {} }, user, { surface })).success;
  expect(await call("note.count", "mcp")).toBe(false);
  expect(await call("note.count", "in-app")).toBe(true);
  expect(await call("note.get", "mcp")).toBe(true);
});
